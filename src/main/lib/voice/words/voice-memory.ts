import path from 'node:path';
import * as z from 'zod';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting } from '#main/lib/data/settings/settings.ts';
import { CloudMemoryIdentityPendingError } from '#main/lib/memory/cloud-memory-access.ts';
import { withCloudMemoryDeadline } from '#main/lib/memory/cloud/deadline.ts';
import { MemorySearchService } from '#main/lib/memory/search/memory-search-service.ts';
import { DEFAULT_AGENT_NAME, getAwarenessDir } from '#main/lib/memory/store/awareness-paths.ts';
import { writeAwarenessFile } from '#main/lib/memory/store/awareness-writer.ts';
import { joinEntries, splitEntries } from '#main/lib/memory/store/entry-text.ts';
import { withFileLock } from '#main/lib/memory/store/file-lock.ts';
import { AwarenessIdentityContext } from '#main/lib/memory/store/identity-context.ts';
import { readEditedTextFile } from '#main/lib/memory/store/text-file.ts';
import { scanMemoryContent } from '#main/lib/memory/store/threat-scan.ts';
import { untilAborted } from '#shared/async/abort.ts';
import { CodedError } from '#shared/errors.ts';

interface ChangeOptions {
  /** Runs before the file is written, and may throw to keep it. */
  beforeCommit?: () => void;
}

const VOICE_INPUT_MEMORY_BYTE_LIMIT = 8192;
const MAX_MEMORY_HINTS = 5;
/** The user waits for the text meanwhile. */
const VOICE_MEMORY_HINT_WAIT_MS = 300;

export const memoryEnabledSetting = defineSetting({
  key: 'voiceInputMemoryEnabled',
  schema: z.boolean(),
  default: true,
  scope: 'identity',
});

let segmenter: Intl.Segmenter | undefined;

/** Returns the hints that polishing has learned, oldest first. */
export async function listVoiceInputMemoryEntries(
  agentName = DEFAULT_AGENT_NAME,
): Promise<string[]> {
  new AwarenessIdentityContext().assertCurrent();
  return splitEntries((await readEditedTextFile(getVoiceInputMemoryPath(agentName))) ?? '');
}

/** Adds those of the hints that are new. The oldest hints make room for them. */
export async function addVoiceInputMemoryEntries(
  entries: readonly string[],
  agentName = DEFAULT_AGENT_NAME,
  options: ChangeOptions = {},
): Promise<void> {
  const change = (current: readonly string[]): readonly string[] => {
    const next = [...current];
    for (const entry of entries.map(normalizeEntry)) {
      if (entry !== '' && !next.some((each) => isSameEntry(each, entry))) next.push(entry);
    }
    while (byteLength(next) > VOICE_INPUT_MEMORY_BYTE_LIMIT && next.length > 1) next.shift();
    return next;
  };
  await updateVoiceInputMemoryEntries(agentName, change, options);
}

/** Throws `VOICE_MEMORY_ENTRY_CONFLICT` if the old hint is gone or the new one is there already. */
export async function replaceVoiceInputMemoryEntry(
  oldEntry: string,
  newEntry: string,
  agentName = DEFAULT_AGENT_NAME,
  options: ChangeOptions = {},
): Promise<void> {
  const [oldForm, newForm] = [normalizeEntry(oldEntry), normalizeEntry(newEntry)];
  if (newForm === '') throw new CodedError('INVALID_INPUT');
  const change = (entries: readonly string[]): readonly string[] => {
    const position = entries.findIndex((entry) => normalizeEntry(entry) === oldForm);
    if (position === -1 || entries.some((entry) => isSameEntry(entry, newForm))) {
      throw new CodedError('VOICE_MEMORY_ENTRY_CONFLICT');
    }
    return entries.with(position, newForm);
  };
  await updateVoiceInputMemoryEntries(agentName, change, options);
}

export async function deleteVoiceInputMemoryEntry(
  entry: string,
  agentName = DEFAULT_AGENT_NAME,
): Promise<void> {
  const form = normalizeEntry(entry);
  await updateVoiceInputMemoryEntries(
    agentName,
    (entries) => entries.filter((each) => normalizeEntry(each) !== form),
    // Nothing is added, and a hint that was written by hand must not prevent the deletion of another.
    { save: saveEntries },
  );
  await MemorySearchService.getInstance(agentName).eraseDeletedText();
}

export async function clearVoiceInputMemory(agentName = DEFAULT_AGENT_NAME): Promise<void> {
  await updateVoiceInputMemoryEntries(agentName, () => [], { save: saveEntries });
  await MemorySearchService.getInstance(agentName).eraseDeletedText();
}

/** Replaces all hints. Throws, and keeps the file, if one of them could mislead a model or if they are too long. */
export async function writeEntries(entries: readonly string[], agentName: string): Promise<void> {
  const refusal = entries.map(scanMemoryContent).find((reason) => reason !== null);
  if (refusal) throw new CodedError('MEMORY_REJECTED', { message: refusal });
  if (byteLength(entries) > VOICE_INPUT_MEMORY_BYTE_LIMIT) {
    throw new CodedError('MEMORY_FILE_TOO_LARGE', { message: 'Voice input memory is too large' });
  }
  await saveEntries(entries, agentName);
}

/** Returns the hints that have most in common with the text and the application, best first. */
export async function getVoiceInputMemoryHints({
  text,
  targetAppName = '',
  limit = MAX_MEMORY_HINTS,
  agentName,
}: {
  text: string;
  targetAppName?: string;
  limit?: number;
  agentName?: string;
}): Promise<string[]> {
  const entries = await listVoiceInputMemoryEntries(agentName);
  if (entries.length === 0) return [];
  const tokens = tokenize(`${text} ${targetAppName}`);
  return entries
    .map((entry) => ({ entry, score: scoreMemoryHint(entry, tokens, targetAppName) }))
    .toSorted((a, b) => b.score - a.score)
    .slice(0, Math.min(Math.max(limit, 1), MAX_MEMORY_HINTS))
    .map(({ entry }) => entry);
}

/**
 * Returns the hints for polishing a text. It returns none if the user has switched them off, if reading them fails or if
 * it takes too long. Throws if the identity changes or the signal fires.
 */
export async function getVoicePolishMemoryHints(
  { text, inputTextBeforeCursor }: { text?: string; inputTextBeforeCursor?: string },
  signal?: AbortSignal,
): Promise<string[]> {
  signal?.throwIfAborted();
  if (!getSetting(memoryEnabledSetting)) return [];
  let hints: string[] = [];
  try {
    hints = await withCloudMemoryDeadline(signal, VOICE_MEMORY_HINT_WAIT_MS, (deadline) =>
      untilAborted(
        getVoiceInputMemoryHints({ text: text || inputTextBeforeCursor || '' }),
        deadline,
      ),
    );
  } catch (error) {
    if (error instanceof LocalIdentityError) throw error;
    if (error instanceof CloudMemoryIdentityPendingError) error.assertIdentity();
  }
  signal?.throwIfAborted();
  return hints;
}

function getVoiceInputMemoryPath(agentName: string): string {
  return path.join(getAwarenessDir(agentName), 'VOICE.md');
}

/** Changes the hints while nobody else writes them. `change` may throw to keep them. */
async function updateVoiceInputMemoryEntries(
  agentName: string,
  change: (entries: readonly string[]) => readonly string[],
  { beforeCommit, save = writeEntries }: ChangeOptions & { save?: typeof writeEntries },
): Promise<void> {
  const file = getVoiceInputMemoryPath(agentName);
  await withFileLock(file, new AwarenessIdentityContext(), async () => {
    const entries = await listVoiceInputMemoryEntries(agentName);
    const next = change(entries);
    if (joinEntries(next) === joinEntries(entries)) return;
    beforeCommit?.();
    await save(next, agentName);
  });
}

async function saveEntries(entries: readonly string[], agentName: string): Promise<void> {
  const file = getVoiceInputMemoryPath(agentName);
  await writeAwarenessFile(file, joinEntries(entries), new AwarenessIdentityContext());
  MemorySearchService.getInstance(agentName).markDirty(path.basename(file));
}

function byteLength(entries: readonly string[]): number {
  return Buffer.byteLength(joinEntries(entries));
}

/** An entry is one line, so that it never contains the line between two entries. */
function normalizeEntry(text: string): string {
  const line = text.normalize('NFC').replaceAll(/\s+/gu, ' ').trim();
  return line === '§' ? '' : line;
}

function isSameEntry(entry: string, form: string): boolean {
  return normalizeEntry(entry).localeCompare(form, undefined, { sensitivity: 'accent' }) === 0;
}

/** Splits a text into words, also where no spaces separate them. */
function tokenize(text: string): Set<string> {
  segmenter ??= new Intl.Segmenter('zh', { granularity: 'word' });
  const segments = Array.from(segmenter.segment(text.toLowerCase()));
  return new Set(segments.filter(({ isWordLike }) => isWordLike).map(({ segment }) => segment));
}

/** Long words say more about the context than short ones, and the application says most. */
function scoreMemoryHint(
  entry: string,
  tokens: ReadonlySet<string>,
  targetAppName: string,
): number {
  const words = tokenize(entry);
  const shared = Array.from(tokens).filter((token) => words.has(token));
  const isAboutApp =
    targetAppName !== '' && entry.toLowerCase().includes(targetAppName.toLowerCase());
  return shared.reduce((sum, { length }) => sum + length, isAboutApp ? 20 : 0);
}
