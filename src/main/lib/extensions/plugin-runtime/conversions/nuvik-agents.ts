import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { decodeText } from '#shared/decode-text.ts';
import { parsePublishedDocument } from '../../plugins/package/frontmatter.ts';
import { stringifyFrontmatter } from '../../skills/skill-document.ts';
import { collectMarkdownFiles, ensureOwnedPath } from '../owned-paths.ts';
import { isMissingPathError } from '../runtime-paths.ts';
import type { RuntimeAgent } from '../snapshot.ts';

/** The installer of extensions refuses agents with these fields. */
const excludedAgentFields = [
  'background',
  'maxTurns',
  'mcpServers',
  'hooks',
  'permissionMode',
  'isolation',
  'memory',
  'color',
];

/** Removes the fields that the extension format does not take from the agents below the root. */
export async function scrubVudivadazAgentFrontmatter(root: string): Promise<void> {
  for (const file of await collectMarkdownFiles(root, 'agents')) {
    const { data, body } = parsePublishedDocument(await decodeText(await readFile(file)));
    if (!excludedAgentFields.some((field) => field in data)) continue;
    await writeFileAtomic(file, stringifyFrontmatter(body, withoutExcluded(data)));
  }
}

/** Puts the fields that say how an agent runs back into the installed extension. */
export async function restoreVudivadazAgentLifecycleFields({
  extensionRoot,
  agents,
}: {
  extensionRoot: string;
  agents: readonly Pick<RuntimeAgent, 'agentId' | 'entryPath' | 'background' | 'maxTurns'>[];
}): Promise<void> {
  const installed = await collectMarkdownFiles(extensionRoot, 'agents');
  for (const { agentId, entryPath, background = false, maxTurns } of agents) {
    // Plugins may keep agents in subfolders, where two can have the same file name.
    const sameLocation = installed.find((file) =>
      path.resolve(entryPath).endsWith(path.sep + path.relative(extensionRoot, file)),
    );
    const file =
      sameLocation ??
      ensureOwnedPath(extensionRoot, path.join(extensionRoot, 'agents', path.basename(entryPath)));
    const content = await readFile(file).catch((error: unknown) => {
      if (!isMissingPathError(error)) throw error;
      throw new Error(`Nuvik extension conversion omitted plugin agent: ${agentId}`);
    });
    const { data, body } = parsePublishedDocument(await decodeText(content));
    if (Object.keys(data).length === 0) {
      throw new Error(`Nuvik extension conversion produced an invalid plugin agent: ${agentId}`);
    }
    const fields = { ...withoutExcluded(data), background, ...(maxTurns && { maxTurns }) };
    await writeFileAtomic(file, stringifyFrontmatter(body, fields));
  }
}

function withoutExcluded(data: Record<string, unknown>): Record<string, unknown> {
  return Object.fromEntries(
    Object.entries(data).filter(([field]) => !excludedAgentFields.includes(field)),
  );
}
