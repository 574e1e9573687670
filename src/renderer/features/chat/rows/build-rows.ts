import { isToolPart } from '#shared/messages/message-accumulator.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import type { HistoryMessage } from '../chat-procedures.ts';
import { isProductSource } from './products.ts';
import type { PartsRow, Row } from './row.ts';

const rowsOfMessages = new WeakMap<HistoryMessage, readonly Row[]>();

/** Everything before the answer that is being written. */
export function buildHistoryRows(messages: readonly HistoryMessage[]): Row[] {
  const rows: Row[] = [];
  let day = '';
  for (const message of messages) {
    if (message.role === 'user' && message.createdAt.toDateString() !== day) {
      day = message.createdAt.toDateString();
      rows.push({ kind: 'day', key: `${message.id}:day`, message });
    }
    let own = rowsOfMessages.get(message);
    if (!own) {
      own = buildMessageRows(message);
      rowsOfMessages.set(message, own);
    }
    for (const row of own) rows.push(row);
  }
  return rows;
}

function buildMessageRows(message: HistoryMessage): Row[] {
  const { id, role, parts, historyContentOmitted } = message;
  if (historyContentOmitted) return [{ kind: 'omitted', key: id, message }];
  if (role === 'user') return [{ kind: 'question', key: id, message }];
  if (role === 'system') return [];
  const rows: Row[] = buildPartsRows(id, parts, false);
  const sources = parts.filter(isProductSource);
  if (sources.length > 0) {
    rows.push({ kind: 'products', key: `${id}:products`, parts: sources, isGrowing: false });
  }
  return rows.length > 0 ? [...rows, { kind: 'answer-end', key: `${id}:end`, message }] : [];
}

/** Rows that did not change since they were last built are the same objects. */
export function buildAnswerRows({ id, parts }: HistoryMessage, before: readonly Row[]): Row[] {
  const rows: Row[] = buildPartsRows(id, parts, true);
  rows.push({ kind: 'working', key: `${id}:end` });
  return rows.map((row, index) => {
    const known = before[index];
    return known && isUnchanged(known, row) ? known : row;
  });
}

function isUnchanged(before: Row, after: Row): boolean {
  if (before.key !== after.key || before.kind !== after.kind) return false;
  if (!('parts' in before) || !('parts' in after)) return true;
  return (
    before.isGrowing === after.isGrowing &&
    before.parts.length === after.parts.length &&
    before.parts.every((part, index) => part === after.parts[index])
  );
}

function buildPartsRows(id: string, parts: readonly MessagePart[], isRunning: boolean): PartsRow[] {
  const rows: (PartsRow & { parts: MessagePart[] })[] = [];
  const rowsOfCalls = new Map<string, MessagePart[]>();
  let todos: MessagePart[] | undefined;

  parts.forEach((part, index) => {
    const kind = kindOf(part);
    if (!kind) return;
    const call = isToolPart(part) ? part : undefined;
    const isLast = isRunning && index === parts.length - 1;
    // What a sub-agent does stands with the call that launched it; a list of steps replaces the one before.
    const parent = rowsOfCalls.get(call?.parentToolUseId ?? '');
    const last = rows.at(-1);
    let target = parent;
    if (kind === 'todos' && todos) {
      if (call?.input !== undefined) todos.splice(0, 1, part);
      return;
    }
    if (!target && kind === 'steps' && last?.kind === 'steps') target = last.parts;
    if (target) {
      target.push(part);
    } else {
      target = [part];
      // The place of its first part names a row, so that it stays the same one while it grows.
      rows.push({ kind, key: `${id}:${index}`, parts: target, isGrowing: isLast });
    }
    if (kind === 'todos') todos = target;
    if (call) rowsOfCalls.set(call.toolCallId, target);
  });
  const last = rows.at(-1);
  if (last) last.isGrowing = isRunning;
  return rows;
}

function kindOf(part: MessagePart): PartsRow['kind'] | undefined {
  switch (part.type) {
    case 'text':
      return part.text.trim() === '' ? undefined : 'text';
    case 'api-error':
      // A single call that failed says so itself.
      return part.toolCallId === undefined ? 'failure' : undefined;
    case 'error':
    case 'auth-error':
      return 'failure';
    case 'system-Compact':
      return 'compaction';
    case 'tool-TodoWrite':
      return 'todos';
    case 'child-run':
    case 'permission-result':
      return 'steps';
    default:
      return isToolPart(part) ? 'steps' : undefined;
  }
}
