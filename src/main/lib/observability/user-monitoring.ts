import type { Dispose } from '#shared/async/disposable.ts';
import type { RenderCrash } from '#shared/desktop-api/system-requests.ts';

/** The service that collects what real users experience. */
export interface UserMonitoring {
  captureRenderCrash: (crash: RenderCrash) => void | Promise<void>;
  sendCustomBusinessEvent: (
    name: string,
    properties: Record<string, unknown>,
    options: { group?: string; value?: number },
  ) => void | Promise<void>;
}

/** Without a monitoring service nothing leaves the computer. Pages write their failures to the log themselves. */
const noMonitoring: UserMonitoring = { captureRenderCrash() {}, sendCustomBusinessEvent() {} };
let monitoring = noMonitoring;

export function getUserMonitoring(): UserMonitoring {
  return monitoring;
}

/** Reports to the service until disposed. */
export function installUserMonitoring(service: UserMonitoring): Dispose {
  monitoring = service;
  return () => {
    if (monitoring === service) monitoring = noMonitoring;
  };
}
