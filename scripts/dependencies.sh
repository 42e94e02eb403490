# What the scripts that fetch dependencies share. To be sourced.

deps=${XDG_CACHE_HOME:-~/.cache}/qx4_mp/deps

say() { echo "setup: $*"; }

# install_packages <package> ...: installs those of the distribution's packages that are missing.
install_packages() {
  local package missing=() as_root
  as_root=$([ "$(id -u)" = 0 ] || echo sudo)
  for package in "$@"; do
    dpkg-query -W -f='${Status}' "$package" 2>/dev/null | grep -q 'ok installed' || missing+=("$package")
  done
  [ ${#missing[@]} -gt 0 ] || return 0
  say "installing ${missing[*]}"
  local by_hand="run this as root, then start again: apt-get install ${missing[*]}"
  if [ "$as_root" ] && ! command -v sudo >/dev/null; then
    say "there is no sudo: $by_hand"
    return 1
  fi
  # A foreign source that fails is no reason to stop, nor is the system's own updater at work. apt-get
  # ends with 100 then; sudo's own refusal is 1.
  $as_root apt-get update -qq || {
    [ $? != 1 ] || { say "sudo refuses: $by_hand"; return 1; }
    say "some package lists are old; going on with them"
  }
  # `env`, because sudo passes no variables on.
  $as_root env DEBIAN_FRONTEND=noninteractive apt-get install -y -qq --no-install-recommends \
    -o DPkg::Lock::Timeout=600 "${missing[@]}" >/dev/null
}

# apt_of_suite <deb or deb-src> <suite> <apt-get's arguments>: fetches from another suite into the
# current folder. The mirror is the machine's own, and its own package lists stay as they are. A
# mirror may have stopped some time ago: lists that are signed but past their date will do.
apt_of_suite() {
  local mirror
  mirror=$(apt-get indextargets --format '$(SITE)' 'Origin: Debian' 'Label: Debian' | head -1)
  # Without package lists nothing tells which source is the distribution's, so the first one is
  # taken.
  [ "$mirror" ] || mirror=$(apt-get indextargets --no-release-info --format '$(SITE)' |
    sed -n '/security/!{p;q}')
  mkdir -p apt/lists/partial
  echo "$1 [signed-by=/usr/share/keyrings/debian-archive-keyring.gpg] $mirror $2 main" \
    >apt/sources.list
  shift 2
  local options=(-qq -o Dir::Etc::sourcelist="$PWD/apt/sources.list" -o Dir::Etc::sourceparts=-
    -o Dir::State::lists="$PWD/apt/lists" -o Dir::Cache="$PWD/apt" -o APT::Sandbox::User=root
    -o Acquire::Check-Valid-Until=false)
  apt-get "${options[@]}" update || return 1
  apt-get "${options[@]}" "$@" >/dev/null
}
