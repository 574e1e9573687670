import path from 'node:path';
import * as z from 'zod';
import { readBoundedFileSync } from '#main/lib/system/claim-files/bounded-read.ts';
import { assertClaimRegularFile } from '#main/lib/system/claim-files/regular-file.ts';
import { writeClaimFileSync } from '#main/lib/system/claim-files/write-file.ts';
import type { SelectiveDurability } from '#main/lib/system/identity-startup/durability.ts';
import { selectiveDigest } from '#main/lib/system/identity-startup/selective-digest.ts';
import type { SelectiveRoots } from '#main/lib/data/paths/startup-roots.ts';

const reminderSchema = z.strictObject({ deferredAt: z.int().min(0) });

/** Records which accounts postponed the migration. Each account has its own file, named by a digest. */
export class AccountReminders {
  readonly #source: SelectiveRoots;

  constructor(source: SelectiveRoots) {
    this.#source = source;
  }

  isDeferred(account: string): boolean {
    if (account === '') return false;
    try {
      const file = this.#file(account);
      if (!assertClaimRegularFile(file, true)) return false;
      return reminderSchema.safeParse(JSON.parse(readBoundedFileSync(file).toString())).success;
    } catch {
      // An unreadable reminder must not suppress the prompt forever.
      return false;
    }
  }

  defer(account: string, { assertExclusive, syncDirectory }: SelectiveDurability): void {
    const reminder = JSON.stringify({ deferredAt: Date.now() });
    writeClaimFileSync(this.#file(account), reminder, {
      assertCurrent: assertExclusive,
      syncDirectory,
    });
  }

  #file(account: string): string {
    const { userData, sdkRoot } = this.#source;
    const name = selectiveDigest([{ userData, sdkRoot }, account]);
    return path.join(userData, 'migration-reminders', `${name}.json`);
  }
}
