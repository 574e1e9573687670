import path from 'node:path';
import * as z from 'zod';
import type { Lease } from '#main/lib/system/lease.ts';
import { parseJson } from '#shared/json.ts';
import { computeEntryMetaHash, getEntryMetaMap } from '../../store/entry-meta.ts';
import { splitEntries } from '../../store/entry-text.ts';
import { projectRolloutLocalMemory } from '../replica/projected-files.ts';
import type { CloudMemoryService } from '../service/cloud-memory-service.ts';
import { planCoreEdit, planDailyEdit } from '../service/plan-edits.ts';
import {
  migrationDigest,
  personaFile,
  readMigrationInput,
  readOwnPersona,
} from './local-source.ts';
import {
  openRolloutWorkspace,
  readProgress,
  type RolloutWorkspace,
  retireRolloutWorkspace,
} from './rollout-workspace.ts';
import { readStateFile, removeStateFile, writeStateFile } from './state-files.ts';

interface Options {
  agentName: string;
  service: CloudMemoryService;
  lease: Lease;
  /** Stops writes to the working copy until the returned function is called. */
  closeSource: () => () => void;
}

const textsSchema = z.record(z.string(), z.string());
type Texts = z.infer<typeof textsSchema>;

/**
 * A change of the files that is being sent. It is finished as it is, also if the agent writes on after a failure; what
 * is new then is the next change.
 */
const inputSchema = z.object({ before: textsSchema, after: textsSchema });
type Input = z.infer<typeof inputSchema>;

const inputFile = 'input.json';
const progressFile = 'progress.json';

/** Brings to the cloud what was remembered while it was off, and ends the working copy. */
export async function rejoinCloudMemory({
  agentName,
  service,
  lease,
  closeSource,
}: Options): Promise<void> {
  const { root, awarenessDir } = service.store;
  const workspace = await openRolloutWorkspace(root);
  const directory = path.dirname(workspace.files);
  const reopenSource = closeSource();
  try {
    const latest = await readTexts(workspace, awarenessDir);
    const unfinished = inputSchema.safeParse(
      parseJson((await readStateFile(directory, inputFile)) ?? ''),
    ).data;
    let input = unfinished ?? { before: baselineTexts(workspace), after: latest };
    for (;;) {
      await writeStateFile(directory, inputFile, input, lease);
      await sendInput({ agentName, service, lease }, directory, input);
      await removeStateFile(directory, progressFile);
      if (migrationDigest(input.after) === migrationDigest(latest)) break;
      input = { before: input.after, after: latest };
    }
    await service.refresh(true);
    await retireRolloutWorkspace(root, lease);
  } catch (error) {
    reopenSource();
    throw error;
  }
}

async function sendInput(
  options: Omit<Options, 'closeSource'>,
  directory: string,
  input: Input,
): Promise<void> {
  const { before, after } = input;
  const names = [...new Set([...Object.keys(before), ...Object.keys(after)])]
    .filter((name) => (before[name] ?? '') !== (after[name] ?? ''))
    .toSorted();
  const progress = await readProgress(path.join(directory, progressFile), migrationDigest(input));
  for (let { next } = progress; next < names.length; next += 1) {
    const name = names[next]!;
    // Another attempt at the same file finds in the cloud what the first has written.
    await sendFile(options, name, before[name] ?? '', after[name] ?? '');
    const state = { ...progress, next: next + 1 };
    await writeStateFile(directory, progressFile, state, options.lease);
  }
}

async function sendFile(
  { agentName, service }: Omit<Options, 'closeSource'>,
  name: string,
  before: string,
  after: string,
): Promise<void> {
  if (name === personaFile) {
    if (after !== '') await service.savePersona(after);
    return;
  }
  if (name.startsWith('memory/')) {
    const date = path.basename(name, '.md');
    await service.edit((snapshot) => planDailyEdit(snapshot, date, before, after));
    return;
  }
  const scope = name === 'USER.md' ? 'user' : 'memory';
  const [earlier, later] = [splitEntries(before), splitEntries(after)];
  const known = await getEntryMetaMap(agentName, later, scope);
  const importanceOf = (entry: string) => known.get(computeEntryMetaHash(entry))?.importance;
  await service.edit(
    (snapshot) => planCoreEdit(snapshot, scope, earlier, later, importanceOf),
    scope,
  );
}

/** Returns what the cloud held when the working copy was made. */
function baselineTexts({ baseline }: RolloutWorkspace): Texts {
  const { [personaFile]: _core, ...files } = Object.fromEntries(
    projectRolloutLocalMemory(baseline),
  );
  const persona = baseline.personaConfig?.settings.persona.content;
  return persona === undefined ? files : { ...files, [personaFile]: persona };
}

/** Reads the working copy and, if the cloud keeps it too, the persona, which stays in its own place. */
async function readTexts(
  { baseline, files }: RolloutWorkspace,
  awarenessDir: string,
): Promise<Texts> {
  const { [personaFile]: _copy, ...memory } = (await readMigrationInput(files)).files;
  const persona = baseline.personaConfig && (await readOwnPersona(awarenessDir));
  return persona ? { ...memory, [personaFile]: persona.text } : memory;
}
