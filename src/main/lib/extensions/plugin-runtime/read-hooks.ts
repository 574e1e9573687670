import { readFile } from 'node:fs/promises';
import * as z from 'zod';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { isValidHookMatcher } from '#platform/agent-sdk/hooks.ts';
import { canonicalJson, isRecord } from '#shared/json.ts';
import { resolveDeclaredPluginPath } from '../plugins/package/declared-paths.ts';
import { isMissingPathError, resolvePluginRuntimeContainedPath } from './runtime-paths.ts';
import type { RuntimeHook, RuntimePlugin } from './snapshot.ts';

export const hookDocumentPath = 'hooks/hooks.json';

const groupSchema = z.looseObject({
  matcher: z.string().refine(isValidHookMatcher).optional(),
  hooks: z.array(z.record(z.string(), z.unknown())),
});
const hooksSchema = z.record(z.string(), z.array(groupSchema));
const portableGroupFields = ['matcher', 'hooks'];

/** Reads the hooks that a plugin declares in its manifest or in "hooks/hooks.json". Throws if they are malformed. */
export async function readPluginHooks({
  pluginId,
  rootPath,
  manifest,
}: Pick<RuntimePlugin, 'pluginId' | 'rootPath' | 'manifest'>): Promise<RuntimeHook[]> {
  const declared = manifest.hooks ?? (await readHookFile(rootPath, hookDocumentPath, true));
  const documents = Array.isArray(declared) ? declared : [declared];
  const hooks: RuntimeHook[] = [];
  for (const entry of documents) {
    const document: unknown =
      typeof entry === 'string' ? await readHookFile(rootPath, entry, false) : entry;
    if (!isRecord(document)) continue;
    const byEvent = hooksSchema.parse(isRecord(document.hooks) ? document.hooks : document);
    for (const [event, groups] of Object.entries(byEvent)) {
      for (const group of groups) hooks.push(...readGroup(pluginId, event, group));
    }
  }
  return hooks;
}

function readGroup(
  pluginId: string,
  event: string,
  group: z.infer<typeof groupSchema>,
): RuntimeHook[] {
  const { matcher, hooks } = group;
  const unsupported = Object.keys(group).filter((field) => !portableGroupFields.includes(field));
  return hooks.map((handler) => ({
    pluginId,
    hookId: sha256Hex(canonicalJson({ event, matcher: matcher ?? null, handler })).slice(0, 16),
    event,
    handlerType: typeof handler.type === 'string' ? handler.type : 'command',
    ...(matcher !== undefined && { matcher }),
    handler,
    ...(unsupported.length > 0 && { unsupportedGroupFields: unsupported }),
  }));
}

async function readHookFile(
  rootPath: string,
  relative: string,
  isOptional: boolean,
): Promise<unknown> {
  try {
    // A path through the folder's own name would be valid only once the plugin is installed.
    const { fullPath } = resolveDeclaredPluginPath(rootPath, relative, 'hooks');
    const file = await resolvePluginRuntimeContainedPath(rootPath, fullPath);
    return JSON.parse((await readFile(file, 'utf8')).replace(/^\uFEFF/, ''));
  } catch (error) {
    if (isOptional && isMissingPathError(error)) return undefined;
    throw error;
  }
}
