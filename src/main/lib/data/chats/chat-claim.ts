import * as z from 'zod';
import { CodedError } from '#shared/errors.ts';
import { DEFAULT_SESSION_NAMESPACE } from '#shared/profile/mode-entry.ts';

type Row = Record<string, unknown>;

interface ClaimColumns {
  /** A copied row has exactly these columns. */
  allowed: readonly string[];
  /** A row that stays in its database needs only these. */
  inPlace: readonly string[];
}

const rowsSchema = z.array(z.record(z.string(), z.unknown()));

/** Returns the rows that an identity claims, by table. Throws if any of them does not fit its table. */
export function validateChatClaim<Table extends string>(
  claim: Readonly<Record<string, unknown>>,
  { tables, inPlace = false }: { tables: Record<Table, ClaimColumns>; inPlace?: boolean },
): Record<Table, Row[]> {
  const entries = Object.entries<ClaimColumns>(tables).map(([table, columns]) => {
    const parsed = rowsSchema.parse(claim[table]);
    const rows = table === 'chats' ? parsed.map(withSessionNamespace) : parsed;
    const required = inPlace ? columns.inPlace : columns.allowed;
    const hasUniqueIds = new Set(rows.map(({ id }) => id)).size === rows.length;
    if (hasUniqueIds && rows.every((row) => fits(row, columns.allowed, required))) {
      return [table, rows];
    }
    throw new CodedError('CLAIM_CHAT_SOURCE_INVALID');
  });
  return Object.fromEntries(entries) as Record<Table, Row[]>;
}

/** Chats of releases without modes have no namespace. */
function withSessionNamespace(chat: Row): Row {
  return { ...chat, session_namespace: chat.session_namespace ?? DEFAULT_SESSION_NAMESPACE };
}

function fits(row: Row, allowed: readonly string[], required: readonly string[]): boolean {
  return (
    typeof row.id === 'string' &&
    row.id !== '' &&
    Object.keys(row).every((column) => allowed.includes(column)) &&
    required.every((column) => Object.hasOwn(row, column))
  );
}
