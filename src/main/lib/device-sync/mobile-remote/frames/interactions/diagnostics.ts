import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { errorMessage } from '#shared/errors.ts';
import { SESSION_METHOD } from '#shared/cloud-sessions/protocol.ts';
import { isRecord } from '#shared/json.ts';
import type { SessionFrame } from '../frame-records.ts';

const log = createCategoryLogger('RemoteInteractions');

/** The analytics service knows this name. */
const interactionStateEvent = 'remote_control_interaction_state';

/** Reports how an interaction goes on other devices. */
export function trackRemoteInteraction(sessionId: string, kind: string, status: string): void {
  const event = {
    event_type: interactionStateEvent,
    source: 'acp_gateway',
    session_id: sessionId,
    interaction_kind: kind,
    interaction_status: status,
  };
  void (async () => {
    try {
      await trackingService.trackImmediate(event);
    } catch (error) {
      log.warn('Interaction tracking failed', { error: errorMessage(error) });
    }
  })();
}

export interface QuestionDiagnostic {
  stage: 'publish' | 'answer' | 'close';
  result: string;
  sessionId?: string;
  subChatId?: string;
  requestId?: string;
  toolCallId?: string;
  outboundTurnId?: string | undefined;
  phase?: string;
  reason?: string;
  source?: string;
  errorCode?: string;
}

const windowMs = 60_000;
const maxRecords = 10;

/** Returns the function that logs what happens to questions, a few times a minute at most. */
export function createQuestionLogger({
  now = Date.now,
  write = (record: Record<string, unknown>): void => log.info('Remote question lifecycle', record),
} = {}): (record: QuestionDiagnostic) => void {
  let windowStart = -Infinity;
  let written = 0;
  let suppressed = 0;
  return (record) => {
    const time = now();
    if (time < windowStart || time - windowStart >= windowMs) {
      windowStart = time;
      written = 0;
    }
    if (written >= maxRecords) {
      suppressed = Math.min(suppressed + 1, Number.MAX_SAFE_INTEGER);
      return;
    }
    written += 1;
    const fields = Object.entries(record)
      .filter(([, value]) => value !== undefined)
      .map(([name, value]) => [name, name.endsWith('Id') ? String(value).slice(-8) : value]);
    try {
      write({ ...Object.fromEntries(fields), ...(suppressed > 0 && { suppressed }) });
      suppressed = 0;
    } catch {
      // The interaction matters more than its record.
    }
  };
}

export const logQuestionDiagnostic = createQuestionLogger();

/** Logs whether a request for permission says what the command is for. */
export function tracePermissionIntentOutbound(
  request: { toolCallId: string; toolName: string },
  frames: readonly SessionFrame[],
): void {
  const asked = frames.find((frame) => 'method' in frame && frame.method === SESSION_METHOD.ask);
  if (!asked || !('params' in asked)) return;
  const toolCall = isRecord(asked.params?.toolCall) ? asked.params.toolCall : {};
  const [first] = Array.isArray(toolCall.content) ? (toolCall.content as unknown[]) : [];
  const content = isRecord(first) && isRecord(first.content) ? first.content : {};
  const text = typeof content.text === 'string' ? content.text : '';
  log.debug('Remote permission intent outbound', {
    toolCallIdSuffix: request.toolCallId.slice(-8),
    toolName: request.toolName,
    intent: text === '' ? 'absent' : 'present',
    intentChars: text.length,
  });
}
