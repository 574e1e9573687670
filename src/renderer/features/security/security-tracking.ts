import {
  createContext,
  use,
  useCallback,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
} from 'react';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import {
  SECURITY_SCREEN_EVENTS,
  type SecurityScreenEvent,
} from '#shared/tracking-events/security.ts';

type EventType = SecurityScreenEvent['event_type'];
type Fields = Record<string, string | number | boolean>;

interface Visit {
  track?: (event: SecurityScreenEvent) => unknown;
  /** The views that this visit has already reported. */
  views: Set<string>;
}

const filterDelayMs = 300;

export const SecurityCenterTrackingContext = createContext<Visit | undefined>(undefined);

export function useSecurityCenterTracking() {
  const visit = use(SecurityCenterTrackingContext);
  const rpc = useRpc();
  const send = useCallback(
    (eventType: EventType, fields: Fields): void => {
      const track = visit?.track ?? ((event) => rpc.security.track.mutate(event));
      // A lost event is not worth telling the user about.
      Promise.resolve({ ...fields, event_type: eventType })
        .then(track)
        .catch(() => {});
    },
    [rpc, visit],
  );

  /** Runs a change between two events. It never throws, so `change` must show its own failure. */
  async function setting<Value extends number | boolean>(
    name: string,
    previous: Value,
    target: Value,
    change: () => Promise<unknown>,
  ): Promise<void> {
    if (previous === target) return;
    const fields = { setting: name, previous, target, operation_id: crypto.randomUUID() };
    const startedAt = performance.now();
    send(SECURITY_SCREEN_EVENTS.CENTER_SETTING_CHANGE, { ...fields, phase: 'requested' });
    const result = await change().then<Fields, Fields>(
      () => ({ outcome: 'success' }),
      () => ({ outcome: 'failed', error_code: 'update_failed' }),
    );
    send(SECURITY_SCREEN_EVENTS.CENTER_SETTING_CHANGE, {
      ...fields,
      ...result,
      phase: 'finished',
      duration_ms: performance.now() - startedAt,
    });
  }

  return { send, setting, visit };
}

export function useSecurityRecordsTracking(
  table: string,
  detailed: boolean,
  viewEvent: EventType,
  filterEvent: EventType,
  filters: Fields,
) {
  const { send, visit } = useSecurityCenterTracking();
  const [ownViews] = useState(() => new Set<string>());
  const timer = useRef<number>(undefined);
  const latestFilters = useRef(filters);
  const source = 'security_center';
  const reportView = useEffectEvent((key: string) => {
    const views = visit?.views ?? ownViews;
    if (views.has(key)) return;
    views.add(key);
    send(viewEvent, { source, table, detailed });
  });
  useEffect(() => reportView(`${table}:${detailed}`), [table, detailed]);
  useEffect(() => {
    latestFilters.current = filters;
  });
  useEffect(() => () => clearTimeout(timer.current), []);
  return {
    send,
    filterChanged: (): void => {
      clearTimeout(timer.current);
      timer.current = window.setTimeout(
        () => send(filterEvent, { source, table, ...latestFilters.current }),
        filterDelayMs,
      );
    },
    action: (action: string, page: number): void =>
      send(SECURITY_SCREEN_EVENTS.CENTER_RECORDS_ACTION, { table, action, page, ...filters }),
  };
}
