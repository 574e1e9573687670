import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import type { UtilityTool } from '#main/lib/agent-engines/model-gateway/utility-query.ts';
import { shareOfWords } from '#main/lib/memory/store/key-tokens.ts';
import { parseJson } from '#shared/json.ts';
import { cleanAnswer } from '#shared/model-api/clean-answer.ts';
import { maxBrandMemoryLength } from '#shared/brand-memory/records.ts';
import type { ReferenceKitMemorySource } from '#main/lib/reference-kits/types.ts';
import {
  type IndexRecord,
  packRecords,
  packReferenceKitChanges,
  readCandidatePage,
  renderRecords,
} from './batches.ts';
import type { BrandMemoryDocumentStore } from './document-store.ts';
import { BrandMemoryDataError } from './errors.ts';
import type { BrandAgent, GenerationSpec } from './generation-spec.ts';
import { type BrandSubtask, createBrandModelQuery } from './model-query.ts';
import type { RefreshKind } from './generation-service.ts';
import {
  type BrandMemorySourceStore,
  type BrandSourceEntry,
  diffReferenceKitSources,
  type SourceChange,
  type SourceSnapshot,
} from './source-snapshot.ts';

/** What one prompt may hold of the kits. */
const windowBytes = 48_000;
const windowChars = 24_000;
/** A longer text would cost too much in every turn, so agents get a shorter form of it. */
export const longBodyLength = 8000;
const callTimeoutMs = 5 * 60_000;

export interface GenerationDeps {
  source: Pick<ReferenceKitMemorySource, 'scanEntries'>;
  snapshots: BrandMemorySourceStore;
  documents: BrandMemoryDocumentStore;
  runner: { run: (request: BrandSubtask) => Promise<string> };
  now?: () => Date;
}

interface Generation {
  /** "maintenance" does not look at the kits. "manual" also writes the text anew if no kit has changed. */
  kind: RefreshKind;
  /** Reads all kits again, not only those that have changed. */
  isFull: boolean;
  spec: GenerationSpec;
  signal: AbortSignal;
  isCurrent: () => boolean;
  /** Returns whether the text of this revision may be shortened. Called only for one that is long. */
  mayCondense: (revision: number) => boolean;
}

const recordsSchema = z.object({
  records: z.array(z.object({ name: z.string(), text: z.string() })),
});

/**
 * Brings the brand memory up to date with the kits, and what agents read with its text. Throws "conflict" if the user has
 * changed the text meanwhile, which then stays.
 */
export async function generateBrandMemory(
  deps: GenerationDeps,
  generation: Generation,
): Promise<void> {
  const ask = createAsk(deps.runner, generation);
  if (generation.kind !== 'maintenance') await followKits(deps, generation, ask);
  // The user waits for the text, and not for its shorter form.
  if (generation.kind !== 'manual') await condense(deps.documents, generation, ask);
}

async function followKits(
  { source, snapshots, documents, now = () => new Date() }: GenerationDeps,
  generation: Generation,
  ask: Ask,
): Promise<void> {
  const { kind, isFull, spec, signal, isCurrent } = generation;
  const [stored, scan, document] = await Promise.all([
    snapshots.read(),
    source.scanEntries(),
    documents.read(),
  ]);
  const known = stored.status === 'valid' && !isFull ? stored.snapshot : undefined;
  const { changes, nextEntries } = diffReferenceKitSources(known?.entries ?? [], scan);
  const isBehind = changes.length > 0 || Boolean(known?.unwritten);

  const records = new Map(known?.records.map(({ label, text }) => [label, text]));
  const removed = [...(known?.unwritten?.removed ?? [])];
  /** The kits that the model has not read yet, with what is known of them. */
  const waiting = new Map<string, BrandSourceEntry[]>();
  for (const change of changes) {
    if (change.kind === 'deleted') {
      records.delete(change.before.name);
      removed.push(change.before.title);
    } else waiting.set(change.after.name, change.kind === 'modified' ? [change.before] : []);
  }
  const listRecords = (): IndexRecord[] =>
    Array.from(records, ([label, text]) => ({ label, text })).toSorted((first, second) =>
      first.label < second.label ? -1 : 1,
    );
  const store = (unwritten: SourceSnapshot['unwritten']): Promise<void> => {
    const snapshot = {
      schemaVersion: 1,
      generatedAt: now().toISOString(),
      entries: nextEntries.flatMap((entry) => waiting.get(entry.name) ?? [entry]),
      records: listRecords(),
      unwritten,
    } as const;
    return snapshots.write(snapshot, () => !signal.aborted && isCurrent());
  };

  const changed = changes.filter((change) => change.kind !== 'deleted');
  const batches = packReferenceKitChanges(changed, windowBytes);
  for (const [index, { changes: batch, delivery }] of batches.entries()) {
    const text = JSON.stringify(batch.map(describeChange));
    const isPaged = delivery === 'paged';
    const prompt = isPaged
      ? 'Read the kit with the tool read_page, beginning with offset 0.'
      : `The kits:\n${text}`;
    const names = new Set(batch.map(nameOf));
    const notes = await ask(
      prompt,
      {
        agent: spec.agents.index,
        check: (answer) => parseRecords(answer, names),
        ...(isPaged && { pages: text }),
      },
      { batchNumber: index + 1 },
    );
    for (const { name, text: note } of parseRecords(notes, names)) records.set(name, note);
    for (const name of names) waiting.delete(name);
    // What the model has read is never paid for again, even if the rest fails.
    await store({ removed });
  }

  if (isBehind || (kind === 'manual' && records.size > 0)) {
    await rewriteBody(documents, document, { records: listRecords(), removed, ask, generation });
  }
  if (isBehind || !known) await store(null);
}

/** Has the model write the text anew from its notes on all kits. Throws if the user has changed the text meanwhile. */
async function rewriteBody(
  documents: BrandMemoryDocumentStore,
  document: Awaited<ReturnType<BrandMemoryDocumentStore['read']>>,
  {
    records,
    removed,
    ask,
    generation,
  }: { records: IndexRecord[]; removed: readonly string[]; ask: Ask; generation: Generation },
): Promise<void> {
  let { body } = document;
  // Without any kit left, the present text still has to lose what came from them.
  const chunks = records.length > 0 ? packRecords(records, windowChars) : [[]];
  for (const chunk of chunks) {
    const parts = [
      `The present text:\n${body || '(none)'}`,
      `Notes on the kits:\n${renderRecords(chunk) || '(none)'}`,
      ...(removed.length > 0 ? [`Kits that are gone: ${removed.join(', ')}`] : []),
    ];
    const prompt = parts.join('\n\n');
    const present = body;
    const parse = (answer: string): string => {
      const text = parseBody(answer);
      // An excuse must not take the place of what the owner has written.
      const isMadeOfThese = present === '' || shareOfWords(text, prompt) >= 0.5;
      if (!isMadeOfThese) throw new Error('The model has written something else');
      return text;
    };
    const options = { agent: generation.spec.agents.portrait, check: parse };
    const facts = { candidateRevision: document.revision };
    body = parse(await ask(prompt, options, facts));
  }
  const check = (): void => assertCurrent(generation);
  check();
  if (body !== document.body) await documents.saveGenerated(body, document.revision, check);
}

/** Gives agents a shorter form of a long text. The text itself is the user's, and stays. */
async function condense(
  documents: BrandMemoryDocumentStore,
  generation: Generation,
  ask: Ask,
): Promise<void> {
  const { body, revision, condensed } = await documents.read();
  const isLong = body.length > longBodyLength && condensed === null;
  if (!isLong || !generation.mayCondense(revision)) return;
  const parse = (answer: string): string => {
    const text = parseBody(answer);
    if (text.length > longBodyLength) throw new Error('The model has not shortened the text');
    return text;
  };
  const answer = await ask(
    `The text has ${body.length} characters.`,
    { agent: generation.spec.agents.maintenance, check: parse, pages: body },
    { candidateRevision: revision },
  );
  await documents.saveCondensed(parse(answer), revision, () => assertCurrent(generation));
}

function assertCurrent({ signal, isCurrent }: Pick<Generation, 'isCurrent' | 'signal'>): void {
  if (signal.aborted || !isCurrent()) throw new BrandMemoryDataError('cancelled');
}

interface AskOptions {
  agent: BrandAgent;
  /** Throws for an answer that cannot be used, which asks the model again. */
  check: (answer: string) => void;
  /** A text that is too long for the prompt. The model reads it with a tool. */
  pages?: string;
}
type Ask = (
  prompt: string,
  options: AskOptions,
  facts: { batchNumber?: number; candidateRevision?: number },
) => Promise<string>;

function createAsk(
  runner: GenerationDeps['runner'],
  { signal, isCurrent }: Pick<Generation, 'isCurrent' | 'signal'>,
): Ask {
  const query = createBrandModelQuery(
    async (
      prompt,
      { agent, pages, check, timeoutMs }: AskOptions & { timeoutMs: number },
      { attempt },
    ) => {
      const text = await runner.run({
        purpose: 'brand_memory',
        level: 'standard',
        systemPrompt: agent.prompt,
        prompt,
        maxTokens: agent.maxOutputTokens,
        timeoutMs,
        signal,
        correlationId: `brand-memory-${attempt}-${randomUUID()}`,
        // The last round gives the answer.
        ...(pages !== undefined && {
          tools: [createPageReader(pages)],
          maxRounds: Math.ceil(pages.length / 4000) + 2,
        }),
      });
      check(text);
      return text;
    },
    signal,
    isCurrent,
  );
  return (prompt, options, facts) => query(prompt, { ...options, timeoutMs: callTimeoutMs }, facts);
}

function describeChange(change: SourceChange): unknown {
  if (change.kind === 'deleted') return { name: change.before.name };
  const { name, title, content } = change.after;
  return { name, title, content };
}

function nameOf(change: SourceChange): string {
  return change.kind === 'deleted' ? change.before.name : change.after.name;
}

function parseRecords(answer: string, names: ReadonlySet<string>) {
  const { records } = recordsSchema.parse(parseJson(cleanAnswer(answer)));
  const found = records.filter(({ name }) => names.has(name));
  if (found.length < names.size) throw new Error('The model has left out a kit');
  return found;
}

function parseBody(answer: string): string {
  const body = cleanAnswer(answer);
  if (!body || body.length > maxBrandMemoryLength) throw new Error('The model gave no usable text');
  return body;
}

function createPageReader(text: string): UtilityTool {
  return {
    name: 'read_page',
    description: 'Returns a page of the text, and the offset of the next one or null.',
    inputSchema: {
      type: 'object',
      properties: { offset: { type: 'integer', minimum: 0 } },
      required: ['offset'],
    },
    execute: ({ offset }) => readCandidatePage(text, Number(offset)),
  };
}
