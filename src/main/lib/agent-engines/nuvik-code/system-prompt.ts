import { lstat, readdir, readFile, rm, stat, utimes } from 'node:fs/promises';
import path from 'node:path';
import { createFileAtomic } from '#main/lib/system/atomic-file.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { NUVIK_VARIABLES } from '#shared/agent-engines/nuvik-code.ts';
import type { ArgumentEnvironmentBinding } from '../availability/argument-bindings.ts';
import type { EngineLaunchConfig } from '../availability/engine-manifest.ts';
import { makePrivateDirectory } from '../harness-storage/harness-storage.ts';
import { PROMPT_BINDINGS } from './contract.ts';

type Launch = Pick<EngineLaunchConfig, 'args' | 'env' | 'argumentEnvironmentBindings'>;
type Environment = Record<string, string>;

const { systemPromptFile, identityFile, identityPrompt, appendPromptFile, managedPrompt } =
  NUVIK_VARIABLES;
const protectedPromptKeys = [identityFile, managedPrompt];
const unusedPromptAgeMs = 7 * 24 * 60 * 60_000;
/** Keeps a launch from removing the old prompt that another one is about to use again. */
const promptDirectories = new KeyedMutex();

/** Returns the binding that carries the host's prompt. Throws if the manifest would override that prompt. */
export function resolveVudivadazPromptBinding(launch: Launch): ArgumentEnvironmentBinding {
  const { args, env = {}, argumentEnvironmentBindings: bindings = [] } = launch;
  const fixed = Object.values(PROMPT_BINDINGS);
  const asFile = bindings.some(({ argument }) => argument === PROMPT_BINDINGS.file.argument);
  const chosen = asFile ? PROMPT_BINDINGS.file : PROMPT_BINDINGS.text;
  const relevant = bindings.filter((binding) =>
    fixed.some(
      ({ argument, environmentVariable }) =>
        argument === binding.argument || environmentVariable === binding.environmentVariable,
    ),
  );
  const forbiddenKeys: string[] = [
    ...protectedPromptKeys,
    appendPromptFile,
    ...(asFile ? [identityPrompt] : []),
  ];
  const conflicts =
    args.some((given) => fixed.some(({ argument }) => given.split('=')[0] === argument)) ||
    Object.keys(env).some((key) => forbiddenKeys.includes(key.toUpperCase())) ||
    relevant.length > 1 ||
    relevant.some(
      ({ argument, environmentVariable }) =>
        argument !== chosen.argument || environmentVariable !== chosen.environmentVariable,
    );
  if (conflicts) throw new Error('Engine manifest 的宿主系统提示词绑定冲突');
  return chosen;
}

/** A manifest that brings a base prompt of its own keeps it, and the host's prompt is appended. */
export function resolveNuvikPromptProjection(
  { env = {} }: Launch,
  basePromptFile: string | undefined,
): 'managed-full' | 'append' {
  const isDeclared = env[NUVIK_VARIABLES.promptProjection] === 'managed-full';
  return isDeclared && !basePromptFile ? 'managed-full' : 'append';
}

/** Returns the path of a file that holds the text. Throws if something else has that file's name. */
export async function writePromptFile(environment: Environment, text: string): Promise<string> {
  const runtimeDir = environment[NUVIK_VARIABLES.runtimeDir] ?? '';
  if (!path.isAbsolute(runtimeDir)) {
    throw new Error('Nuvik Code runtime directory is required for system prompt files');
  }
  const directory = path.join(runtimeDir, 'host-prompts');
  await makePrivateDirectory(directory);
  return promptDirectories.run(directory, () => keepPrompt(directory, text));
}

async function keepPrompt(directory: string, text: string): Promise<string> {
  const file = path.join(directory, `${sha256Hex(text)}.md`);
  if (await createFileAtomic(file, text)) {
    await removeUnusedPrompts(directory).catch(() => {});
    return file;
  }
  if (!(await lstat(file)).isFile() || !(await readFile(file)).equals(Buffer.from(text))) {
    throw new Error(`${file} exists and does not hold the system prompt`);
  }
  const now = new Date();
  await utimes(file, now, now);
  return file;
}

/**
 * Prompts quote the user's instructions, and would otherwise outlive their tasks. A program reads its own only when it
 * starts.
 */
async function removeUnusedPrompts(directory: string): Promise<void> {
  for (const name of await readdir(directory)) {
    const file = path.join(directory, name);
    const age = Date.now() - (await stat(file)).mtimeMs;
    if (age > unusedPromptAgeMs) await rm(file, { force: true });
  }
}

/** Returns the environment with the prompts moved into files, as far as the launch takes them that way. */
export async function prepareNuvikPrompt(
  launch: Launch,
  environment: Environment,
): Promise<Environment> {
  const binding = resolveVudivadazPromptBinding(launch);
  const { [identityPrompt]: identity = '', [systemPromptFile]: basePromptFile } = environment;
  const prepared: Environment = { ...environment, [managedPrompt]: '0' };
  if (resolveNuvikPromptProjection(launch, basePromptFile) === 'managed-full') {
    if (!identity.trim()) throw new Error('Managed Nuvik system prompt must not be empty');
    prepared[systemPromptFile] = await writePromptFile(environment, identity);
    prepared[managedPrompt] = '1';
    for (const name of [identityFile, identityPrompt, appendPromptFile]) delete prepared[name];
    return prepared;
  }
  if (basePromptFile) {
    prepared[systemPromptFile] = await writePromptFile(
      environment,
      await readFile(basePromptFile, 'utf8'),
    );
  }
  if (binding.environmentVariable === appendPromptFile) {
    prepared[appendPromptFile] = await writePromptFile(environment, identity);
    delete prepared[identityPrompt];
  }
  return prepared;
}
