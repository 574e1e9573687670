import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { TestContext } from 'vitest';
import { requireTestProgram } from '#test/programs.ts';
import type { Person } from './person.ts';

/**
 * Installs OpenCode for the user and has the first model run on it, whose key it returns. Skips the test if there is no
 * copy of the program.
 */
export async function useOpenCode({ device, page }: Person, context: TestContext): Promise<string> {
  const program = requireTestProgram('opencode-linux-x64/bin/opencode', context);
  const directory = path.join(device.home, '.opencode', 'bin');
  mkdirSync(directory, { recursive: true });
  rmSync(path.join(directory, 'opencode'), { force: true });
  // Reading its catalogue of all models would take OpenCode more than half of its start.
  const models = path.resolve('src/main/lib/agent-engines/acp/test/no-models.json');
  const script = `#!/bin/sh\nOPENCODE_MODELS_PATH='${models}' exec '${program}' "$@"\n`;
  writeFileSync(path.join(directory, 'opencode'), script, { mode: 0o755 });
  const { agent, engines, settings } = device.rpc;
  const modelKey = (await agent.listModels.query()).models[0]!.key;
  await engines.choose.mutate({ modelKey, engine: 'opencode' });
  // Arranged answers have no signed thinking, which the strict test gateway would demand back.
  await settings.setModelPreference.mutate({ modelLevel: modelKey, thinkingLevel: 'off' });
  await page.reload();
  return modelKey;
}
