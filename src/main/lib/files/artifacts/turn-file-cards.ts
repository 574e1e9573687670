import { stat } from 'node:fs/promises';
import path from 'node:path';
import { isPathInside } from '#platform/system/path-inside.ts';
import { SOURCE_FOLDER_META_KEY } from '#shared/artifacts/publications.ts';
import { projectBashResult } from '#shared/artifacts/shell-results.ts';
import { isRecord } from '#shared/json.ts';
import type { Artifact } from '#shared/messages/assistant-parts.ts';
import type { SessionEvent, SessionEventOf } from '#shared/messages/session-events.ts';
import type { EarlierFiles } from './earlier-files.ts';
import { listNamedDocuments } from './shell-files.ts';
import { extractToolResultArtifacts, toToolArtifact } from './tool-result-artifacts.ts';

interface Deps {
  /** Returns the directories in which a call's command started and ended, and what was there before. */
  takeRun: (toolCallId: string) => { directories: string[]; earlierFiles?: EarlierFiles };
  /** Translates a path of the virtual machine. */
  toHostPath?: (file: string) => string;
  /** The turn's start time, in milliseconds since the epoch. */
  startedAt: number;
}

interface FileState {
  /** Identifies the file even after it is moved. */
  identity: string;
  sizeBytes: number;
  changedAt: number;
  createdAt: number;
}

/** Finds the files that one turn creates, so that its message shows a card for each. */
export class TurnFileCards {
  readonly #deps: Deps;
  readonly #commands = new Map<string, string>();
  /** What was there before the turn's first command. */
  #firstFiles: EarlierFiles | undefined;
  /** The inputs of other tools, as text. */
  readonly #inputs = new Map<string, string>();
  /** Cards are keyed by path or URL, so a rewritten file keeps its card. */
  readonly #cards = new Map<string, Artifact>();
  /** Maps a file's identity to its path, so that a moved file keeps its card. */
  readonly #pathsByIdentity = new Map<string, string>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the events with file cards inserted after each tool result. */
  async addTo(events: readonly SessionEvent[]): Promise<readonly SessionEvent[]> {
    const all: SessionEvent[] = [];
    for (const event of events) {
      all.push(event);
      if (event.type === 'tool-input-available') this.#rememberInput(event);
      if (event.type !== 'tool-output-available') continue;
      for (const found of await this.#findArtifacts(event)) {
        const artifact = this.#toCard(found);
        if (artifact) all.push({ type: 'artifact-available', artifact });
      }
      for (const artifact of await this.#takeObsolete(event.output)) {
        all.push({ type: 'artifact-available', artifact });
      }
    }
    return all;
  }

  #rememberInput({ toolName, toolCallId, input }: SessionEventOf<'tool-input-available'>): void {
    if (toolName === 'Bash' && isRecord(input) && typeof input.command === 'string') {
      this.#commands.set(toolCallId, input.command);
    } else {
      this.#inputs.set(toolCallId, JSON.stringify(input) ?? '');
    }
  }

  async #findArtifacts({
    toolCallId,
    output,
  }: SessionEventOf<'tool-output-available'>): Promise<Artifact[]> {
    const command = this.#commands.get(toolCallId);
    const run = command === undefined ? undefined : this.#deps.takeRun(toolCallId);
    this.#firstFiles ??= run?.earlierFiles;
    const earlier = [this.#firstFiles, run?.earlierFiles];
    const input = this.#inputs.get(toolCallId);
    this.#inputs.delete(toolCallId);
    // Programs replace a file to change it, so a new file may hold the user's old document.
    const isNew = (file: string): boolean =>
      earlier.some((files) => files?.lacked(file)) ||
      (input !== undefined && !input.includes(path.basename(file)));
    const named =
      command === undefined
        ? (findWrittenFile(output, toolCallId) ?? extractToolResultArtifacts(output, toolCallId))
        : this.#listNamedFiles(command, output, toolCallId, run!.directories);
    const found = await Promise.all(
      named.map(async (artifact): Promise<Artifact[]> => {
        if (artifact.path === undefined) return [artifact];
        const state = await inspect(artifact.path);
        // A command may also name files that it only reads.
        const isOwn = command === undefined || (state?.changedAt ?? 0) >= this.#deps.startedAt;
        if (!state || !isOwn) return [];
        await this.#followFile(state.identity, artifact.path);
        const isCreated = state.createdAt >= this.#deps.startedAt && isNew(artifact.path);
        const kind = isCreated ? 'created' : 'changed';
        const metadata = { kind, ...artifact.metadata, sizeBytes: state.sizeBytes };
        return [{ ...artifact, metadata }];
      }),
    );
    return found.flat();
  }

  #listNamedFiles(
    command: string,
    output: unknown,
    toolCallId: string,
    directories: string[],
  ): Artifact[] {
    const { resultText } = projectBashResult(output);
    const earlierFiles = [...this.#pathsByIdentity.values()];
    const { toHostPath } = this.#deps;
    const texts = { command, output: resultText, earlierFiles, toHostPath };
    return listNamedDocuments(texts, directories).flatMap(
      (reference, position) =>
        toToolArtifact({ reference, disposition: 'unknown' }, toolCallId, position) ?? [],
    );
  }

  async #followFile(identity: string, file: string): Promise<void> {
    const before = this.#pathsByIdentity.get(identity);
    this.#pathsByIdentity.set(identity, file);
    const card = before === undefined ? undefined : this.#cards.get(before);
    if (!card || before === undefined || before === file || (await inspect(before))) return;
    this.#cards.delete(before);
    // Dropping the size makes the card count as changed, so it is sent again with the new path.
    this.#cards.set(file, { ...card, metadata: { kind: card.metadata?.kind } });
  }

  /** Returns the cards of files that the turn has made and removed again, or only needed for the output. */
  async #takeObsolete(output: unknown): Promise<Artifact[]> {
    const sources = readSourceFolder(output);
    const found = await Promise.all(
      Array.from(this.#cards, async ([file, card]) => {
        if (card.path === undefined) return [];
        const isSource = sources !== undefined && isPathInside(sources, file);
        const isGone = card.metadata?.kind === 'created' && !(await inspect(file));
        if (!isSource && !isGone) return [];
        this.#cards.delete(file);
        return [{ ...card, metadata: { ...card.metadata, isRemoved: true } }];
      }),
    );
    return found.flat();
  }

  /** Returns the card to send, or undefined if the file's card is unchanged. */
  #toCard(found: Artifact): Artifact | undefined {
    const reference = found.path ?? found.url ?? '';
    const known = this.#cards.get(reference);
    // A presented file gets a new card even if it already has one earlier in the message.
    if (known && found.disposition === 'published' && known.disposition !== 'published') {
      const presented = {
        ...found,
        metadata: { ...found.metadata, kind: known.metadata?.kind },
      };
      this.#cards.set(reference, presented);
      return presented;
    }
    if (known && known.metadata?.sizeBytes === found.metadata?.sizeBytes) return undefined;
    const artifact = { ...found };
    if (known) {
      const { artifactId, disposition } = known;
      const metadata = { ...artifact.metadata, kind: known.metadata?.kind };
      Object.assign(artifact, { artifactId, disposition, metadata });
    }
    this.#cards.set(reference, artifact);
    return artifact;
  }
}

/** Returns the file that a write or edit tool reports in its output. */
function findWrittenFile(output: unknown, toolCallId: string): Artifact[] | undefined {
  if (!isRecord(output) || typeof output.filePath !== 'string') return undefined;
  const kinds: Record<string, string> = { create: 'created', update: 'changed' };
  const kind = kinds[String(output.type)];
  if (!kind) return undefined;
  const file = { reference: output.filePath, disposition: 'unknown', metadata: { kind } } as const;
  const artifact = toToolArtifact(file, toolCallId, 0);
  return artifact && [artifact];
}

function readSourceFolder(output: unknown): string | undefined {
  const meta = isRecord(output) && isRecord(output._meta) ? output._meta : {};
  const folder = meta[SOURCE_FOLDER_META_KEY];
  return typeof folder === 'string' ? folder : undefined;
}

async function inspect(file: string): Promise<FileState | undefined> {
  const stats = await stat(file).catch(() => undefined);
  if (!stats?.isFile()) return undefined;
  return {
    identity: `${stats.dev}:${stats.ino}`,
    sizeBytes: stats.size,
    // Not the time of the last status change: a file that was only moved is no result.
    changedAt: Math.max(stats.mtimeMs, stats.birthtimeMs),
    createdAt: stats.birthtimeMs,
  };
}
