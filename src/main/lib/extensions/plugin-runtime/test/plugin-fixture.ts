import { mkdirSync, writeFileSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import path from 'node:path';
import { onTestFinished } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { scanSkillsRoot } from '../../skills/scan-skills-root.ts';
import { skillDocumentPath } from '../../skills/skill-document.ts';
import { PluginRuntime } from '../plugin-runtime.ts';
import { PluginRuntimeSourceWatchers } from '../source-watchers/source-watchers.ts';

/** Writes the files of a plugin, or of a skill. Objects are written as JSON. */
export function writeFiles(directory: string, files: Record<string, unknown>): string {
  for (const [name, content] of Object.entries(files)) {
    const file = path.join(directory, name);
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content));
  }
  return directory;
}

export function skillText(name: string, description: string, body = 'Do it.'): string {
  return `---\nname: ${name}\ndescription: ${description}\n---\n${body}\n`;
}

/** A plugin with one of everything. */
export const kitFiles = {
  '.claude-plugin/plugin.json': { name: 'kit', mcpServers: { crm: { command: 'crm-server' } } },
  '.mcp.json': { mcpServers: { crm: { command: 'crm-server' } } },
  'commands/cmd.md': '---\ndescription: Greets\n---\nGreet the customer "$ARGUMENTS" by name.',
  'skills/letters/SKILL.md': skillText(
    'letters',
    'Writes letters',
    'Use the template ${CLAUDE_PLUGIN_ROOT}/template.txt',
  ),
  'agents/critic.md': '---\ndescription: Finds faults\n---\nBe strict.',
  'template.txt': 'Dear …',
};

/** Creates a runtime over a directory with the folders "skills" and "plugins". */
export function createTestPluginRuntime(directory = temporaryDirectory()) {
  const pluginsDir = path.join(directory, 'plugins');
  const skillsDir = path.join(directory, 'skills');
  mkdirSync(pluginsDir, { recursive: true });
  mkdirSync(skillsDir, { recursive: true });
  let skillReads = 0;
  const visibility = { key: '' };
  const failures = { skills: false };
  const runtime = new PluginRuntime({
    listSources: async () =>
      (await readdir(pluginsDir)).map((name) => ({
        rootPath: path.join(pluginsDir, name),
        source: 'custom',
      })),
    resolveActivePlugins: async () => ({ packageNames: await readdir(pluginsDir) }),
    async loadOrdinarySkills() {
      skillReads += 1;
      if (failures.skills) throw new Error('The disk is busy');
      const found = await scanSkillsRoot(skillsDir, { log: silentLogger }, false);
      const skills = found.map(({ name, description, path: folder }) => ({
        name,
        description,
        file: skillDocumentPath(folder),
      }));
      return { plugins: [{ name: 'skills', skills }], errorCount: 0 };
    },
    visibilityKey: () => visibility.key,
    sourceDirectories: () => [skillsDir, pluginsDir],
    cacheDirectory: () => path.join(directory, 'cache'),
    watchers: new PluginRuntimeSourceWatchers({ log: silentLogger }),
    log: silentLogger,
  });
  onTestFinished(() => runtime.dispose());
  return {
    directory,
    pluginsDir,
    skillsDir,
    runtime,
    visibility,
    failures,
    countSkillReads: () => skillReads,
  };
}
