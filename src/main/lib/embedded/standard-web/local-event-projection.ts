import type { ConversationFact } from '#main/lib/data/session-history/conversation-facts.ts';
import { LocalSessionError } from '#main/lib/data/session-history/local-session-error.ts';
import { splitForOutbound } from '#main/lib/device-sync/mobile-remote/frames/outbound-text.ts';
import { SESSION_METHOD } from '#shared/cloud-sessions/protocol.ts';
import type { AgentEvent } from '#shared/embedded-apps/agent-event-records.ts';
import { RPC_INTERNAL_ERROR } from '#shared/embedded-apps/errors.ts';
import type { JsonRpcNotification } from '#shared/embedded-apps/json-rpc.ts';
import { isRecord } from '#shared/json.ts';
import type { Translator } from '#shared/locale/translate.ts';
import type { ToolPart } from '#shared/messages/assistant-parts.ts';
import { utf8Length } from '#shared/messages/json-limits.ts';
import { isToolPart } from '#shared/messages/message-accumulator.ts';
import type { Message, TaskStatus } from '#shared/messages/message.ts';

type EventRecord = Extract<AgentEvent, { eventId: string }>;
type Update = Record<string, unknown> & { sessionUpdate: string };
type TurnEnd = { jsonrpc: '2.0'; id: null } & (
  | { result: Record<string, unknown> }
  | { error: NonNullable<EventRecord['error']> }
);

const maxUpdateBytes = 256 * 1024;
/** A fragment is escaped once more, which can double its size. */
const fragmentBytes = 64 * 1024;

const toolStatuses: Record<ToolPart['state'], string> = {
  'input-streaming': 'pending',
  'input-available': 'in_progress',
  'output-available': 'completed',
  'output-error': 'failed',
  call: 'failed',
};

interface Options {
  sessionId: string;
  /** Makes the ids of the records unique. */
  idPrefix: string;
  t: Translator;
}

/**
 * Turns what happens in a conversation of this computer into the records in which other devices report theirs. They say
 * what the agent says and which tools it uses. What the tools are given and return, and what the user has written, stay
 * in the conversation.
 */
export class LocalEventProjection {
  readonly #options: Options;
  readonly #endedTurns = new Set<string>();
  #sequence = 0;
  #messageId: string | undefined;
  /** How much of each text has been reported. */
  #textLengths: number[] = [];
  /** The reported status of each tool call. */
  #reportedCalls = new Map<string, string>();

  constructor(options: Options) {
    this.#options = options;
  }

  /** Throws `HISTORY_STALE` if the conversation must be read again. */
  apply(fact: ConversationFact): EventRecord[] {
    switch (fact.kind) {
      case 'invalidated':
        throw new LocalSessionError('HISTORY_STALE', fact.code);
      case 'message-patch':
        return this.#describeChanges(fact.message).flatMap((update) =>
          this.#report(update, fact.hostTurnId),
        );
      case 'interaction':
        return this.#report(infoUpdate({ event: fact.event.type }), fact.hostTurnId);
      case 'status':
        return this.#report(infoUpdate({ status: fact.status, queue: fact.queue }));
      case 'terminal': {
        const { hostTurnId, status } = fact;
        if (this.#endedTurns.has(hostTurnId)) return [];
        this.#endedTurns.add(hostTurnId);
        return [this.#toRecord(this.#describeEnd(status), hostTurnId)];
      }
    }
  }

  #describeChanges({ id, parts }: Message): Update[] {
    if (id !== this.#messageId) {
      this.#messageId = id;
      this.#textLengths = [];
      this.#reportedCalls = new Map();
    }
    let textCount = 0;
    return parts.flatMap((part): Update[] => {
      if (part.type === 'text') {
        // Texts only grow, and none is removed.
        const index = textCount++;
        const text = part.text.slice(this.#textLengths[index] ?? 0);
        this.#textLengths[index] = part.text.length;
        if (text === '') return [];
        const content = { type: 'text', text };
        return [{ sessionUpdate: 'agent_message_chunk', messageId: `${id}#${index}`, content }];
      }
      if (!isToolPart(part)) return [];
      const { toolCallId, toolName: title, state } = part;
      const status = toolStatuses[state];
      const reported = this.#reportedCalls.get(toolCallId);
      if (status === reported) return [];
      this.#reportedCalls.set(toolCallId, status);
      const sessionUpdate = reported === undefined ? 'tool_call' : 'tool_call_update';
      return [{ sessionUpdate, toolCallId, title, status }];
    });
  }

  #describeEnd(status: TaskStatus): TurnEnd {
    const correlation = 'unknown';
    if (status === 'failed' || status === 'interrupted') {
      const message = this.#options.t('remoteControl.localTurnFailed');
      const error = { code: RPC_INTERNAL_ERROR, message, data: { correlation } };
      return { jsonrpc: '2.0', id: null, error };
    }
    const stopReason = status === 'cancelled' ? 'cancelled' : 'end_turn';
    return { jsonrpc: '2.0', id: null, result: { stopReason, _meta: { local: { correlation } } } };
  }

  /** Returns a record, or several with the pieces of an update that is too large for one. */
  #report(update: Update, turnId?: string): EventRecord[] {
    const { idPrefix, sessionId } = this.#options;
    const text = JSON.stringify(update);
    const isWhole = utf8Length(text) <= maxUpdateBytes;
    const pieces = isWhole ? [] : splitForOutbound(text, fragmentBytes);
    const fragmentId = `${idPrefix}:fragment:${this.#sequence + 1}`;
    const fragment = { representation: 'json-fragments', fragmentId, count: pieces.length };
    const updates = isWhole
      ? [update]
      : pieces.map((json, index) => infoUpdate({ ...fragment, index, json }));
    const frame = { jsonrpc: '2.0', method: SESSION_METHOD.update } as const;
    return updates.map((part) =>
      this.#toRecord({ ...frame, params: { sessionId, update: part } }, turnId),
    );
  }

  #toRecord(message: JsonRpcNotification | TurnEnd, turnId?: string): EventRecord {
    const seqId = ++this.#sequence;
    const eventId = `${this.#options.idPrefix}:${seqId}`;
    const seqIds = [seqId];
    const meta = {
      event_id: eventId,
      seq_id: seqId,
      seq_ids: seqIds,
      ...(turnId !== undefined && { turn_id: turnId }),
    };
    const isUpdate = 'method' in message;
    const update = isUpdate && isRecord(message.params?.update) ? message.params.update : undefined;
    const result = 'result' in message ? message.result : undefined;
    const error = 'error' in message ? message.error : undefined;
    return {
      id: eventId,
      eventId,
      session_id: this.#options.sessionId,
      type: isUpdate ? 'method' : error ? 'error' : 'result',
      method: isUpdate ? message.method : null,
      sub_type: result ? 'prompt_response' : ((update?.sessionUpdate as string) ?? null),
      raw: isUpdate
        ? { ...message, params: { ...message.params, _meta: meta } }
        : { ...message, _meta: meta },
      meta,
      turn_id: turnId ?? null,
      atom_id: null,
      created_at: '',
      seq_id: seqId,
      seqId,
      seq_ids: seqIds,
      seqIds,
      source: 'ws_live',
      isAssembled: false,
      ...(turnId !== undefined && { turnId }),
      ...(update && { update }),
      ...(result && { result }),
      ...(error && { error }),
    };
  }
}

/** Says something for which the protocol has no update of its own. */
function infoUpdate(local: Record<string, unknown>): Update {
  return { sessionUpdate: 'session_info_update', _meta: { local } };
}
