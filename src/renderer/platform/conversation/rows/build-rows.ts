import { BACKGROUND_SHELL_COMPLETION_KIND } from '#shared/chat-session/shell-notice.ts';
import { isToolPart } from '#shared/messages/message-accumulator.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import type { ShownMessage } from '../conversation/shown-message.ts';
import { readRefusal } from '../steps/refusal.ts';
import { readWidget } from '../widgets/read-widget.ts';
import { isProductSource, listProducts } from './products.ts';
import type { PartsRow, Row, TextRow } from './row.ts';
import { TextSplitter } from './split-text.ts';

interface MessageRows {
  rows: readonly Row[];
  /** The files and links of the stopped answers that this one goes on from. */
  earlier: readonly MessagePart[];
}

const rowsOfMessages = new WeakMap<ShownMessage, MessageRows>();

/** Builds the rows of all finished messages. */
export function buildHistoryRows(messages: readonly ShownMessage[]): Row[] {
  const rows: Row[] = [];
  // Starting with today means that a conversation from today alone gets no date divider.
  let day = new Date().toDateString();
  let earlier: readonly MessagePart[] = [];
  for (const message of messages) {
    if (message.role === 'user' && message.createdAt.toDateString() !== day) {
      day = message.createdAt.toDateString();
      rows.push({ kind: 'day', key: `${message.id}:day`, message });
    }
    const known = rowsOfMessages.get(message);
    const isKnown = known && isSameList(known.earlier, earlier);
    const own = isKnown ? known : { rows: buildMessageRows(message, earlier), earlier };
    rowsOfMessages.set(message, own);
    for (const row of own.rows) rows.push(row);
    if (message.role !== 'assistant') continue;
    const isStopped = stoppedStatuses.has(String(message.metadata.taskStatus));
    earlier = isStopped ? [...earlier, ...message.parts.filter(isProductSource)] : [];
  }
  return rows;
}

const stoppedStatuses: ReadonlySet<string> = new Set(['cancelled', 'interrupted']);

function isSameList(one: readonly unknown[], other: readonly unknown[]): boolean {
  return one.length === other.length && one.every((item, index) => item === other[index]);
}

function buildMessageRows(message: ShownMessage, earlier: readonly MessagePart[]): Row[] {
  const { id, role, parts, metadata, historyContentOmitted } = message;
  if (historyContentOmitted) return [{ kind: 'omitted', key: id, message }];
  if (role === 'user' && metadata.systemNotificationKind === BACKGROUND_SHELL_COMPLETION_KIND) {
    return [{ kind: 'command-notice', key: id, message }];
  }
  if (role === 'user') return [{ kind: 'question', key: id, message }];
  if (role === 'system') return [];
  const rows: Row[] = [...buildSenderRow(message), ...buildPartRows(message)];
  const sources = [...earlier, ...parts.filter(isProductSource)];
  if (listProducts(sources).length > 0) {
    rows.push({ kind: 'products', key: `${id}:products`, parts: sources, message });
  }
  // An answer that ended before any output still shows its status, and can be tried again.
  const { taskStatus } = metadata;
  const hasEnd = rows.length > 0 || stoppedStatuses.has(String(taskStatus));
  return hasEnd ? [...rows, { kind: 'answer-end', key: `${id}:end`, message }] : [];
}

/** Builds the rows of a streaming answer. Unchanged rows keep their identity, so they do not render again. */
export class AnswerRows {
  readonly #splitter = new TextSplitter();
  #rows: readonly Row[] = [];

  build(answer: ShownMessage): readonly Row[] {
    const rows: Row[] = [...buildSenderRow(answer), ...buildPartRows(answer, this.#splitter)];
    // The key changes whenever rows are added, because the list only follows a new last item.
    const key = `${answer.id}:working:${rows.length}`;
    rows.push({ kind: 'working', key, isFirst: rows.length === 0 });
    this.#rows = rows.map((row, index) => {
      const before = this.#rows[index];
      return before && isUnchanged(before, row) ? before : row;
    });
    return this.#rows;
  }
}

/** Names who has written an answer, where it could be one of several members. */
function buildSenderRow(message: ShownMessage): Row[] {
  const isNamed = typeof message.metadata.senderName === 'string';
  return isNamed ? [{ kind: 'sender', key: `${message.id}:sender`, message }] : [];
}

function isUnchanged(before: Row, after: Row): boolean {
  if (before.key !== after.key) return false;
  if (before.kind === 'text' && after.kind === 'text') {
    return before.text === after.text && before.isGrowing === after.isGrowing;
  }
  if (!('parts' in before) || !('parts' in after)) return before.kind === after.kind;
  return (
    before.parts.length === after.parts.length &&
    before.parts.every((part, index) => part === after.parts[index])
  );
}

/** Groups a message's parts into rows. `growing` splits the last text of a message that is still streaming. */
function buildPartRows(
  { id, parts }: ShownMessage,
  growing?: TextSplitter,
): (TextRow | PartsRow)[] {
  const rows: (TextRow | (PartsRow & { parts: MessagePart[] }))[] = [];
  const partsOfCalls = new Map<string, MessagePart[]>();
  let todos: MessagePart[] | undefined;

  parts.forEach((part, index) => {
    // A row is keyed by the index of its first part, so the key is stable while the row grows.
    const key = `${id}:${index}`;
    if (part.type === 'text') {
      const isGrowing = growing !== undefined && index === parts.length - 1;
      const pieces = (isGrowing ? growing : new TextSplitter()).split(part.text);
      pieces.forEach((piece, place) => {
        const isLast = place === pieces.length - 1;
        if (piece.text.trim() === '') return;
        rows.push({
          ...piece,
          kind: 'text',
          messageId: id,
          key: `${key}:${place}`,
          isGrowing: isGrowing && isLast,
        });
      });
      return;
    }
    if (readWidget(part)) {
      rows.push({ kind: 'widget', key, parts: [part] });
      return;
    }
    const kind = kindOf(part);
    if (!kind) return;
    const call = isToolPart(part) ? part : undefined;
    if (kind === 'todos' && todos) {
      // A new plan replaces the previous one once its input is complete.
      if (call?.input !== undefined) todos[0] = part;
      return;
    }
    // A sub-agent's steps go into the row of the call that launched it.
    let target = partsOfCalls.get(call?.parentToolUseId ?? '');
    const last = rows.at(-1);
    if (!target && kind === 'steps' && last?.kind === 'steps') target = last.parts;
    if (target) {
      target.push(part);
    } else {
      target = [part];
      rows.push({ kind, key, parts: target });
    }
    if (kind === 'todos') todos = target;
    if (call) partsOfCalls.set(call.toolCallId, target);
    if (readRefusal(part)) rows.push({ kind: 'refusal', key: `${key}:refusal`, parts: [part] });
  });
  return rows;
}

const kinds: { [Type in MessagePart['type']]?: PartsRow['kind'] } = {
  'api-error': 'failure',
  error: 'failure',
  'auth-error': 'failure',
  'system-Compact': 'compaction',
  'tool-TodoWrite': 'todos',
  'child-run': 'steps',
  'permission-result': 'steps',
};

function kindOf(part: MessagePart): PartsRow['kind'] | undefined {
  return kinds[part.type] ?? (isToolPart(part) ? 'steps' : undefined);
}
