import type { RenderCrash } from '#shared/desktop-api/system-requests.ts';

/** The service that collects what real users experience. */
export interface UserMonitoring {
  captureReactCrash: (crash: RenderCrash) => void | Promise<void>;
  sendCustomBusinessEvent: (
    name: string,
    properties: Record<string, unknown>,
    options: { group?: string; value?: number },
  ) => void | Promise<void>;
}

/** Without a monitoring service nothing leaves the computer. Pages write their failures to the log themselves. */
let monitoring: UserMonitoring = { captureReactCrash() {}, sendCustomBusinessEvent() {} };

export function getUserMonitoring(): UserMonitoring {
  return monitoring;
}

export function installUserMonitoring(service: UserMonitoring): void {
  monitoring = service;
}
