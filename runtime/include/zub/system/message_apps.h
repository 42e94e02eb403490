// Built-in services of the system library, which titles send numbered messages to.
//
// A message is answered on the thread that sends it. The apps are all there before the title
// starts, so the registry has no lock.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "zub/core/status.h"

namespace zub::system::xam {

class App {
 public:
  explicit App(uint32_t app_id) : app_id_(app_id) {}
  virtual ~App() = default;
  App(const App&) = delete;
  App& operator=(const App&) = delete;

  uint32_t app_id() const { return app_id_; }

  // `buffer` is a guest address. Its size follows from the message, whatever `length` says.
  virtual X_HRESULT DispatchMessageSync(uint32_t message, uint32_t buffer, uint32_t length) = 0;

 private:
  const uint32_t app_id_;
};

class MessageAppRegistry {
 public:
  // Of two with one id the first answers.
  void AddApp(std::unique_ptr<App> app) { apps_.push_back(std::move(app)); }

  X_HRESULT Dispatch(uint32_t app_id, uint32_t message, uint32_t buffer, uint32_t length) const {
    for (const std::unique_ptr<App>& app : apps_) {
      if (app->app_id() == app_id) return app->DispatchMessageSync(message, buffer, length);
    }
    return X_E_NOT_FOUND;
  }

 private:
  std::vector<std::unique_ptr<App>> apps_;
};

}  // namespace zub::system::xam
