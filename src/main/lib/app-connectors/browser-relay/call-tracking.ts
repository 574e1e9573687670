import type { TrackingEvent } from '#main/lib/observability/tracking-transport.ts';
import { CONNECTOR_TOOL_EVENTS } from '#shared/tracking-events/connectors.ts';
import type { CallBrowserTool } from './host/pool-entry.ts';

/** Records each call of an agent's browser tool for the usage analysis. */
export function trackBrowserCalls(
  call: CallBrowserTool,
  track: (event: TrackingEvent) => void,
): CallBrowserTool {
  return async (name, input, signal, options) => {
    const fields = { connector: 'browser', tool_name: name };
    const startedAt = Date.now();
    track({ event_type: CONNECTOR_TOOL_EVENTS.EXECUTION_START, ...fields });
    let result = 'failure';
    try {
      const answer = await call(name, input, signal, options);
      if (!answer.isError) result = 'success';
      return answer;
    } finally {
      track({
        event_type: CONNECTOR_TOOL_EVENTS.CALL_FINISH,
        ...fields,
        result: signal.aborted ? 'cancelled' : result,
        duration_ms: Date.now() - startedAt,
      });
    }
  };
}
