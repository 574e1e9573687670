import type { CategoryLogger } from './logger.ts';

type LogFields = Record<string, unknown>;

/** A logger that adds the same identifying fields to every entry. */
export type BoundLogger = Record<keyof CategoryLogger, (message: string, data?: LogFields) => void>;

/** Returns the end of an id, which is enough to correlate log entries. */
export function shortId(id: string): string {
  return id.slice(-8);
}

/** Returns a logger whose entries name the conversation and, if one is given, the turn. */
export function conversationLogger(
  log: CategoryLogger,
  subChatId: string,
  turnId?: string,
): BoundLogger {
  const fields = { subChat: shortId(subChatId), ...(turnId && { turn: shortId(turnId) }) };
  const bind = (level: keyof CategoryLogger) => (message: string, data?: LogFields) =>
    log[level](message, { ...fields, ...data });
  return { debug: bind('debug'), info: bind('info'), warn: bind('warn'), error: bind('error') };
}
