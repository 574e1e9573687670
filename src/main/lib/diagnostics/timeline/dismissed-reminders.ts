import {
  closeSync,
  constants,
  fstatSync,
  lstatSync,
  mkdirSync,
  openSync,
  readFileSync,
} from 'node:fs';
import path from 'node:path';
import * as z from 'zod';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { replaceFileSync } from '#platform/system/replace-file.ts';
import { errorCode } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';

const { O_RDONLY, O_NOFOLLOW, O_NONBLOCK } = constants;

/** The form of a key that says what the user has seen. */
export const noticeKeyPattern = /^[\da-f]{64}$/;
const keysSchema = z.array(z.string().regex(noticeKeyPattern));

/** What makes two failures the same reminder. */
export interface ReminderIdentity {
  /** The account scope whose feedback it is. */
  owner: string;
  diagnosticId?: string;
  requestId?: string;
  /** Counts the attempts that the user asked for, since their failures are reported anew. */
  requestedFailures?: number;
  kind?: string;
  category?: string;
  phase?: string;
}

const finalKinds: ReadonlySet<string | undefined> = new Set(['expired', 'needs-attention']);

/**
 * Returns the keys of a reminder: that of the failure, that of the state in which the delivery has ended, and that of a
 * delivery of which nothing more is known after a restart. The last two also serve feedback without a timeline.
 */
export function reminderKeys(identity: ReminderIdentity): string[] {
  const { owner, diagnosticId, requestId, kind, category, phase } = identity;
  const { requestedFailures = 0 } = identity;
  const failure = diagnosticId !== undefined &&
    phase !== undefined && [diagnosticId, requestedFailures, kind, category, phase];
  const terminal = requestId !== undefined && finalKinds.has(kind) && [requestId, kind];
  const recovery = requestId !== undefined &&
    (phase === undefined || phase === 'recovery') && [requestId];
  return Object.entries({ failure, terminal, recovery }).flatMap(([name, parts]) =>
    parts ? [sha256Hex(JSON.stringify([name, owner, ...parts]))] : [],
  );
}

/** Remembers over restarts which reminders the user has dismissed. Its calls are synchronous, so none interleave. */
export class DismissedReminders {
  readonly #file: string;
  #keys: ReadonlySet<string> | undefined;

  constructor(directory: string) {
    this.#file = path.join(directory, 'dismissed-reminders.json');
  }

  /** Returns the keys of all dismissed reminders. Throws "Invalid feedback reminder file" if the file is damaged. */
  dismissedReminders(): ReadonlySet<string> {
    return (this.#keys ??= readKeys(this.#file));
  }

  isFeedbackDiagnosticReminderDismissed(identity: ReminderIdentity): boolean {
    const dismissed = this.dismissedReminders();
    const keys = reminderKeys(identity);
    return keys.length > 0 && keys.every((key) => dismissed.has(key));
  }

  dismissFeedbackDiagnosticReminder(identity: ReminderIdentity): void {
    const dismissed = this.dismissedReminders();
    const keys = reminderKeys(identity);
    if (keys.every((key) => dismissed.has(key))) return;
    const next = new Set([...dismissed, ...keys]);
    this.#write(JSON.stringify([...next]));
    this.#keys = next;
  }

  #write(content: string): void {
    const directory = path.dirname(this.#file);
    mkdirSync(directory, { recursive: true, mode: 0o700 });
    if (!lstatSync(directory).isDirectory()) {
      throw new Error('Invalid feedback reminder directory');
    }
    replaceFileSync(this.#file, content);
  }
}

function readKeys(file: string): ReadonlySet<string> {
  let descriptor: number;
  try {
    descriptor = openSync(file, O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return new Set();
    throw error;
  }
  try {
    const content = fstatSync(descriptor).isFile() ? readFileSync(descriptor, 'utf8') : '';
    const { data } = keysSchema.safeParse(parseJson(content));
    if (!data) throw new Error('Invalid feedback reminder file');
    return new Set(data);
  } finally {
    closeSync(descriptor);
  }
}
