// Measures how much 500 installed skills delay the start of a turn, on a conversation that is already open.
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { PluginRuntime } from '#main/lib/extensions/plugin-runtime/plugin-runtime.ts';
import { PluginRuntimeSourceWatchers } from '#main/lib/extensions/plugin-runtime/source-watchers/source-watchers.ts';
import { scanSkillsRoot } from '#main/lib/extensions/skills/scan-skills-root.ts';
import { skillDocumentPath } from '#main/lib/extensions/skills/skill-document.ts';
import { silentLogger } from '#shared/logger.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { median, report } from './figures.ts';

const skillCount = 500;
const turns = 30;

function writeSkill(directory: string, index: number, description: string): void {
  const folder = path.join(directory, `skill-${index}`);
  mkdirSync(folder, { recursive: true });
  const text = `---\nname: skill-${index}\ndescription: ${description}\n---\n${'Do it well. '.repeat(200)}`;
  writeFileSync(skillDocumentPath(folder), text);
}

/** Returns the median time that a turn waits for its skills, and that of turns which follow an edit. */
async function measure(count: number): Promise<{ unchanged: number; edited: number }> {
  const directory = mkdtempSync(path.join(tmpdir(), 'nuvikwork-bench-'));
  const skillsDir = path.join(directory, 'skills');
  mkdirSync(skillsDir);
  for (let index = 0; index < count; index++) writeSkill(skillsDir, index, 'Sums up a report');
  const parsed = new Map();
  const runtime = new PluginRuntime({
    listSources: async () => [],
    resolveActivePlugins: async () => undefined,
    async loadOrdinarySkills() {
      const found = await scanSkillsRoot(skillsDir, { parsed, log: silentLogger });
      const skills = found.map(({ name, description, path: folder }) => ({
        name,
        description,
        file: skillDocumentPath(folder),
      }));
      return { plugins: [{ name: 'skills', skills }], errorCount: 0 };
    },
    sourceDirectories: () => [skillsDir],
    cacheDirectory: () => path.join(directory, 'cache'),
    watchers: new PluginRuntimeSourceWatchers({ log: silentLogger }),
    log: silentLogger,
  });
  const startTurn = async (): Promise<number> => {
    const start = performance.now();
    const { preparation } = await runtime.prepare('dovri-cli');
    const delay = performance.now() - start;
    await preparation.snapshotLease.release();
    return delay;
  };
  try {
    await startTurn();
    const unchanged: number[] = [];
    const edited: number[] = [];
    for (let turn = 0; turn < turns; turn++) {
      unchanged.push(await startTurn());
      writeSkill(skillsDir, 0, `Sums up report ${turn}`);
      edited.push(await startTurn());
    }
    return { unchanged: median(unchanged), edited: median(edited) };
  } finally {
    await runtime.dispose();
    rmSync(directory, { recursive: true, force: true });
  }
}

await runWithTestIdentity(async () => {
  const none = await measure(0);
  const many = await measure(skillCount);
  const baseline = { name: 'a turn without skills', value: none.unchanged };
  report({
    name: '500 installed skills: a turn waits for them',
    value: many.unchanged,
    unit: 'ms',
    baseline,
    aim: 20,
  });
  report({
    name: '500 installed skills: a turn after one was edited',
    value: many.edited,
    unit: 'ms',
    baseline,
  });
});
