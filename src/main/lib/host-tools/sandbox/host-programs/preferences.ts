import { posix, win32 } from 'node:path';
import * as z from 'zod';
import { readStoredSetting, writeStoredSetting } from '#main/lib/data/settings/settings.ts';
import { writeTransaction } from '#main/lib/data/db/database.ts';

const settingKey = '__vzxHostPrograms';

const common = {
  id: z.string(),
  source: z.literal('user'),
  enabled: z.boolean(),
  platform: z.enum(['darwin', 'win32']),
};

const entrySchema = z.union([
  z.object({
    ...common,
    match: z.literal('name'),
    executableName: z.string().regex(/^(?!\.\.?$)[^/\\\0]{1,255}$/),
  }),
  z
    .object({ ...common, match: z.literal('path'), executablePath: z.string() })
    .refine(
      ({ platform, executablePath: file }) =>
        !file.includes('\0') && pathRules(platform).isAbsolute(file),
    ),
]);

const documentSchema = z.object({
  schemaVersion: z.literal(1),
  revision: z.int().min(0),
  /** The master switch of host program routing. */
  enabled: z.boolean(),
  entries: z.array(z.unknown()).max(256),
  disabledBuiltinIds: z.array(z.string()),
});

export type UserEntry = z.infer<typeof entrySchema>;
type Preferences = Omit<z.infer<typeof documentSchema>, 'entries'> & { entries: UserEntry[] };

export type HostProgramPlatform = UserEntry['platform'];
export type HostProgramEntry =
  | UserEntry
  | (Omit<Extract<UserEntry, { match: 'name' }>, 'source'> & { source: 'builtin' });

const builtinNames = {
  'curl-windows': 'curl.exe',
  'chrome-windows': 'chrome.exe',
  'edge-windows': 'msedge.exe',
};

export function pathRules(platform: string): typeof posix {
  return platform === 'win32' ? win32 : posix;
}

/** Reads and writes the programs that may run outside the sandbox. The generic settings refuse their key. */
export const hostProgramSettings = {
  /** Returns a copy of valid preferences, or the defaults if there are none. Throws otherwise. */
  parse(value: unknown): Preferences {
    if (value === undefined || value === null) {
      return { schemaVersion: 1, revision: 0, enabled: true, entries: [], disabledBuiltinIds: [] };
    }
    const { data: document } = documentSchema.safeParse(value);
    if (!document) throw new Error('Invalid host program preferences');
    const { data: entries } = z.array(entrySchema).safeParse(document.entries);
    if (!entries) throw new Error('Invalid host program entry');
    return { ...document, entries };
  },

  /** Returns the stored preferences, or undefined if they are damaged or come from a newer version. */
  read(): Preferences | undefined {
    try {
      return this.parse(readStoredSetting(settingKey));
    } catch {
      return undefined;
    }
  },

  /**
   * Returns the master switch and all entries, including the built-in ones. With unreadable preferences no program
   * may leave the sandbox.
   */
  snapshot(): { enabled: boolean; entries: HostProgramEntry[] } {
    const preferences = this.read();
    if (!preferences) return { enabled: false, entries: [] };
    const { enabled, entries, disabledBuiltinIds } = preferences;
    const builtins = Object.entries(builtinNames).map(([id, executableName]): HostProgramEntry => ({
      id,
      source: 'builtin',
      enabled: !disabledBuiltinIds.includes(id),
      platform: 'win32',
      match: 'name',
      executableName,
    }));
    return { enabled, entries: [...builtins, ...entries] };
  },

  update(change: (current: Preferences) => Partial<Preferences>): void {
    writeTransaction(() => {
      const current = this.parse(readStoredSetting(settingKey));
      const next = { ...current, ...change(current), revision: current.revision + 1 };
      writeStoredSetting(settingKey, this.parse(next));
    });
  },

  /** Replaces unreadable preferences by the defaults, with routing off. */
  reset(): void {
    writeStoredSetting(settingKey, { ...this.parse(undefined), enabled: false });
  },

  setEntryEnabled(id: string, enabled: boolean): void {
    this.update(({ entries, disabledBuiltinIds }) => {
      if (!Object.hasOwn(builtinNames, id)) {
        return {
          entries: entries.map((entry) => (entry.id === id ? { ...entry, enabled } : entry)),
        };
      }
      const others = disabledBuiltinIds.filter((other) => other !== id);
      return { disabledBuiltinIds: enabled ? others : [...others, id] };
    });
  },
};
