import type { AuthManager } from '#main/auth/auth-manager.ts';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { defineGate } from '#main/lib/config/gates/gate.ts';
import { exactlyTrue } from '#main/lib/config/gates/value-rules.ts';
import { desktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { FlagSource } from '#main/lib/remote-config/page-flags.ts';
import { serviceRegistry } from '#main/lib/system/lifecycle/service-registry.ts';
import { disposeAll } from '#shared/async/disposable.ts';
import type { CategoryLogger } from '#shared/logger.ts';

const trackingGate = defineGate({
  key: 'nkoffice.tracking.enabled',
  defaultValue: false,
  rule: exactlyTrue,
});

/** Tells windows that show the office component to read the gate again. */
const changedFlag: string = 'nkofficeTrackingChanged';

/** Whether the office component may report what its user does, and who that is. */
interface TrackingReading {
  readonly enabled: boolean;
  readonly userId: string;
  readonly orgId: string;
  /** Rises with each change. */
  readonly revision: number;
}

interface Deps {
  readonly gate: FlagSource<boolean>;
  readonly accounts: Pick<AuthManager, 'getUser' | 'onAuthContextChanged'>;
  /** Tells the windows that the reading has changed. */
  readonly publish: () => void;
  readonly log: Pick<CategoryLogger, 'info'>;
}

export function createTrackingGate({ gate, accounts, publish, log }: Deps) {
  const readCurrent = (revision: number): TrackingReading => {
    const { id: userId = '', orgId } = accounts.getUser() ?? {};
    return { enabled: userId !== '' && gate.get(), userId, orgId: orgId ?? '', revision };
  };
  let reading = readCurrent(0);
  const update = (): void => {
    const next = readCurrent(reading.revision + 1);
    const { enabled, userId, orgId } = next;
    if (enabled === reading.enabled && userId === reading.userId && orgId === reading.orgId) return;
    if (enabled !== reading.enabled) {
      const reason = enabled ? 'gate-open' : 'gate-closed';
      log.info('nkoffice.tracking.gate', { enabled, reason });
    }
    reading = next;
    publish();
  };
  const subscriptions = [gate.onChange(update), accounts.onAuthContextChanged(update)];
  return { read: () => reading, dispose: () => disposeAll(subscriptions) };
}

let current: ReturnType<typeof createTrackingGate> | undefined;

/** Never throws. Without an answer, nothing is reported. */
export function getNkofficeTrackingGate(): TrackingReading {
  try {
    current ??= startTrackingGate();
    return current.read();
  } catch {
    return { enabled: false, userId: '', orgId: '', revision: 0 };
  }
}

function startTrackingGate(): ReturnType<typeof createTrackingGate> {
  const gate = createTrackingGate({
    gate: trackingGate,
    accounts: getAuthManagerV2(),
    publish: () => desktopApiIpc.broadcast('feature-flags:updated', { [changedFlag]: true }),
    log: createCategoryLogger('AppConfiguration'),
  });
  try {
    serviceRegistry.register('nkoffice-tracking-gate', gate);
    return gate;
  } catch (cause) {
    gate.dispose();
    throw new Error('Tracking lifecycle unavailable', { cause });
  }
}
