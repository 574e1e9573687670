import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { build, type RolldownOutput } from 'rolldown';
import { agentProgram, common, output } from '../../../../scripts/build-options.ts';

let agent: Promise<RolldownOutput> | undefined;

/** Puts the agent program below `root`, built as the application's build does it, and returns its folder. */
export async function installAgent(root: string): Promise<string> {
  agent ??= build({
    ...common,
    input: agentProgram,
    output: { ...output, sourcemap: false },
    write: false,
  });
  const folder = path.join(root, 'dist/nuvik-code');
  mkdirSync(folder, { recursive: true });
  for (const file of (await agent).output)
    writeFileSync(path.join(folder, file.fileName), 'code' in file ? file.code : file.source);
  symlinkSync(path.resolve('node_modules'), path.join(root, 'node_modules'));
  for (const name of ['readers', 'skills'])
    symlinkSync(path.resolve('dist', name), path.join(root, 'dist', name));
  return folder;
}
