import path from 'node:path';
import * as z from 'zod';
import { assertUnmoved, withPinnedPath } from '#platform/system/judged-path.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { listFileNames } from '#shared/files/file-name.ts';
import { errorMessage } from '#shared/errors.ts';
import { safeDeleteToolName } from '#shared/mcp/tool-names.ts';
import { type BuiltinTool, defineBuiltinTool } from '../registry/builtin-tool-registry.ts';
import { everybody } from '../registry/tool-declaration.ts';
import type { HostToolCall } from '../registry/host-tool-call.ts';
import {
  assertExpectedIdentity,
  type DeleteTarget,
  HostSafeDeleteError,
  resolveDeleteTarget,
} from './delete-targets.ts';
import type { MoveToTrash } from './trash.ts';

export interface DeletionVerdict {
  isAllowed: boolean;
  /** Receives the paths that have reached the trash. */
  onDeleted?: (paths: string[]) => void;
}

interface Deps {
  moveToTrash: MoveToTrash;
  authorize: (paths: string[], call: HostToolCall) => Promise<DeletionVerdict>;
}

const inputSchema = z.object({
  paths: z
    .array(z.string().refine(isCompletePath, 'Must be an absolute path'))
    .min(1)
    .max(1000)
    .describe('Absolute paths of the files and folders, each written out without wildcards'),
});

function isCompletePath(file: string): boolean {
  return path.isAbsolute(file) && !file.includes('\0');
}

/** Creates the tool that moves files to the trash. */
export function createSafeDeleteTool(deps: Deps): BuiltinTool {
  return defineBuiltinTool({
    name: safeDeleteToolName,
    title: 'delete',
    icon: 'trash',
    subject: ({ paths }) => listFileNames(paths),
    audience: everybody,
    needsApproval: true,
    description:
      "Deletes files and folders by moving them to the user's trash, from where they can be restored. " +
      'Use it for every deletion.',
    input: inputSchema,
    async run({ paths }, call) {
      try {
        return await deleteAll(paths, call, deps);
      } catch (error) {
        call.signal.throwIfAborted();
        const reason = error instanceof HostSafeDeleteError ? error.reason : errorMessage(error);
        return answer(`Nothing was deleted. ${reason}`, true);
      }
    },
  });
}

async function deleteAll(paths: string[], call: HostToolCall, deps: Deps) {
  const resolved = await Promise.all(paths.map((file) => resolveApprovedTarget(file)));
  const targets = withoutInner(resolved);
  const verdict = await deps.authorize(
    targets.map((target) => target.path),
    call,
  );
  if (!verdict.isAllowed) {
    return answer('Nothing was deleted: the user does not want it. Do not try another way.', true);
  }
  for (const target of targets) await assertExpectedIdentity(target);

  const deleted: string[] = [];
  const failures: string[] = [];
  for (const target of targets) {
    if (call.signal.aborted) {
      failures.push(`${target.path}: stopped before`);
      continue;
    }
    try {
      await moveExpected(target, deps.moveToTrash);
      deleted.push(target.path);
    } catch (error) {
      const reason = error instanceof HostSafeDeleteError ? error.reason : errorMessage(error);
      failures.push(`${target.path}: ${reason}`);
    }
  }
  if (deleted.length > 0) verdict.onDeleted?.(deleted);
  const lines = [
    ...(deleted.length > 0 ? ['Moved to the trash:', ...deleted] : []),
    ...(failures.length > 0 ? ['Not deleted:', ...failures] : []),
  ];
  return answer(lines.join('\n'), failures.length > 0);
}

/** The approval has shown the real path. Throws if the path leads elsewhere by now. */
async function resolveApprovedTarget(file: string): Promise<DeleteTarget> {
  const target = await resolveDeleteTarget(file);
  if (target.path === path.resolve(file)) return target;
  const reason = `${file} leads to ${target.path}. Delete that one if it is meant`;
  throw new HostSafeDeleteError('OBJECT_IDENTITY_CHANGED', reason);
}

/** Throws if the target was replaced, or if a link has been put into its path. */
async function moveExpected(target: DeleteTarget, moveToTrash: MoveToTrash): Promise<void> {
  const { dir, base } = path.parse(target.path);
  await withPinnedPath(await assertUnmoved(dir), async (folder) => {
    const pinned = path.join(folder, base);
    await assertExpectedIdentity(target, pinned);
    await moveToTrash(target.path, pinned);
  });
}

/** Drops the targets that lie inside another target. */
function withoutInner(targets: DeleteTarget[]): DeleteTarget[] {
  return targets.filter(
    (target, index) =>
      !targets.some((other, position) =>
        other.path === target.path ? position < index : isPathInside(other.path, target.path),
      ),
  );
}

function answer(text: string, isError = false) {
  return { content: [{ type: 'text' as const, text }], isError };
}
