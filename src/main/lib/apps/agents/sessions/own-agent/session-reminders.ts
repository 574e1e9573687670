import type Database from 'better-sqlite3';
import * as z from 'zod';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { SessionReminders } from '../../../capabilities/session-capabilities.ts';

const maxContentBytes = 8192;
const reminderTag = /<\s*(?:\/\s*)?system-reminder(?:\s|>)/i;

const slotKey = z.string().regex(/^[\w.-]{1,64}$/);
const revision = z.int().min(1);

/** No text may end the reminder in which it stands and then pose as the host. */
const content = z
  .string()
  .min(1)
  .refine((text) => Buffer.byteLength(text) <= maxContentBytes && !reminderTag.test(text));

const slotSchema = z.union([
  z.object({ slot_key: slotKey, revision, removed: z.literal(0), content }),
  z.object({ slot_key: slotKey, revision, removed: z.literal(1), content: z.null() }),
]);

const targetSchema = z.object({
  session: z.object({
    kind: z.enum(['native', 'desk', 'agentDock']),
    sessionId: z.string().min(1).max(256),
  }),
  key: slotKey,
  revision: revision.optional(),
});

type ReminderTarget = z.infer<typeof targetSchema>;

interface ReminderState {
  readonly revision: number;
  /** Null once the reminder was removed. */
  readonly content: string | null;
  readonly removed: boolean;
}

/**
 * What applications want an agent to know in each turn of a session. Each reminder has a key and a revision that the
 * application raises, so that a late request never brings back an older text.
 */
export class SessionReminderSlots implements SessionReminders {
  readonly #findDatabase: (appId: string) => Database.Database;

  constructor(findDatabase: (appId: string) => Database.Database) {
    this.#findDatabase = findDatabase;
  }

  readonly get: SessionReminders['get'] = ({ appId }, request): ReminderState | null => {
    const target = validate(request, false);
    return this.#read(appId, target) ?? null;
  };

  readonly set: SessionReminders['set'] = ({ appId }, request): ReminderState => {
    const target = validate(request, true);
    const text = content.safeParse(request.content);
    if (text.success) return this.#write(appId, target, text.data);
    const message = 'Session reminder content is invalid';
    throw new AgentCapabilityError('INVALID_REQUEST', message, { param: 'content' });
  };

  readonly remove: SessionReminders['remove'] = ({ appId }, request): ReminderState =>
    this.#write(appId, validate(request, true), null);

  /** Returns the texts that the agent of a session has to know now, by their keys. */
  list(appId: string, sessionId: string): readonly string[] {
    return this.#findDatabase(appId)
      .prepare(
        `SELECT slot_key, revision, removed, content FROM session_reminder_slots
         WHERE session_id = ? AND app_id = ? AND removed = 0 ORDER BY slot_key`,
      )
      .all(sessionId, appId)
      .map((row) => state(row).content!);
  }

  #read(appId: string, { session, key }: ReminderTarget): ReminderState | undefined {
    const row = this.#findDatabase(appId)
      .prepare(
        `SELECT slot_key, revision, removed, content FROM session_reminder_slots
         WHERE session_id = ? AND app_id = ? AND slot_key = ?`,
      )
      .get(session.sessionId, appId, key);
    return row === undefined ? undefined : state(row);
  }

  #write(appId: string, target: ReminderTarget, text: string | null): ReminderState {
    const { session, key } = target;
    const next = { revision: target.revision!, content: text, removed: text === null };
    const database = this.#findDatabase(appId);
    const write = database.transaction((): ReminderState => {
      const known = this.#read(appId, target);
      if (known?.revision === next.revision && known.content === text) return known;
      if (known && known.revision >= next.revision) {
        const message = 'Session reminder revision changed';
        throw new AgentCapabilityError('REVISION_CONFLICT', message);
      }
      database
        .prepare(
          `INSERT OR REPLACE INTO session_reminder_slots
             (session_id, app_id, slot_key, revision, removed, content) VALUES (?, ?, ?, ?, ?, ?)`,
        )
        .run(session.sessionId, appId, key, next.revision, next.removed ? 1 : 0, text);
      return next;
    });
    return write.immediate();
  }
}

function state(row: unknown): ReminderState {
  const { data } = slotSchema.safeParse(row);
  if (data) {
    return { revision: data.revision, content: data.content, removed: data.removed === 1 };
  }
  throw new AgentCapabilityError('STORAGE_CORRUPTED', 'Session reminder slot is corrupted');
}

function validate(request: unknown, requiresRevision: boolean): ReminderTarget {
  const { data } = targetSchema.safeParse(request);
  if (data && (!requiresRevision || data.revision !== undefined)) return data;
  const message = 'Session reminder target or revision is invalid';
  throw new AgentCapabilityError('INVALID_REQUEST', message);
}
