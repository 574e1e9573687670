import path from 'node:path';
import * as z from 'zod';
import { isPathInside } from '#platform/system/path-inside.ts';
import { errorMessage } from '#shared/errors.ts';
import type { BuiltinTool, HostToolCall } from '../registry/builtin-tool-registry.ts';
import {
  assertExpectedIdentity,
  countDeleteImpact,
  type DeleteTarget,
  HostSafeDeleteError,
  resolveDeleteTarget,
} from './delete-targets.ts';
import type { MoveToTrash } from './trash.ts';

/** More files than a deletion may take along unasked, whatever the agent is allowed. */
export interface BulkDeletion {
  call: HostToolCall;
  paths: string[];
  /** At least so many files and folders; counting ends soon after the threshold. */
  count: number;
}

interface Deps {
  moveToTrash: MoveToTrash;
  /** False when the user does not want it, or cannot be asked. */
  confirmBulkDeletion: (deletion: BulkDeletion) => Promise<boolean>;
  /** Undefined when nobody need be asked. */
  getBulkThreshold: () => number | undefined;
}

export const safeDeleteToolName = 'host_safe_delete';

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

/** Deletes for the agent, in a way that the user can undo. */
export function createSafeDeleteTool(deps: Deps): BuiltinTool {
  return {
    name: safeDeleteToolName,
    description:
      "Deletes files and folders by moving them to the user's trash, from where they can be restored. " +
      'Use it for every deletion.',
    inputSchema: z.toJSONSchema(inputSchema) as BuiltinTool['inputSchema'],
    annotations: { destructiveHint: true, readOnlyHint: false },
    async run(input, call) {
      const parsed = inputSchema.safeParse(input);
      if (!parsed.success) return answer(z.prettifyError(parsed.error), true);
      try {
        return await deleteAll(parsed.data.paths, call, deps);
      } catch (error) {
        call.signal.throwIfAborted();
        const reason = error instanceof HostSafeDeleteError ? error.reason : errorMessage(error);
        return answer(`Nothing was deleted. ${reason}`, true);
      }
    },
  };
}

async function deleteAll(paths: string[], call: HostToolCall, deps: Deps) {
  const resolved = await Promise.all(paths.map((file) => resolveDeleteTarget(file)));
  const targets = withoutInner(resolved);
  if (!(await isAuthorized(targets, call, deps))) {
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
      await assertExpectedIdentity(target);
      await deps.moveToTrash(target.path);
      deleted.push(target.path);
    } catch (error) {
      const reason = error instanceof HostSafeDeleteError ? error.reason : errorMessage(error);
      failures.push(`${target.path}: ${reason}`);
    }
  }
  const lines = [
    ...(deleted.length > 0 ? ['Moved to the trash:', ...deleted] : []),
    ...(failures.length > 0 ? ['Not deleted:', ...failures] : []),
  ];
  return answer(lines.join('\n'), failures.length > 0);
}

/** What lies in another target goes with it. */
function withoutInner(targets: DeleteTarget[]): DeleteTarget[] {
  return targets.filter(
    (target, index) =>
      !targets.some((other, position) =>
        other.path === target.path ? position < index : isPathInside(other.path, target.path),
      ),
  );
}

async function isAuthorized(
  targets: DeleteTarget[],
  call: HostToolCall,
  { getBulkThreshold, confirmBulkDeletion }: Deps,
): Promise<boolean> {
  const threshold = getBulkThreshold();
  if (threshold === undefined) return true;
  const paths = targets.map((target) => target.path);
  // Far enough beyond the threshold to tell a few from very many.
  const count = await countDeleteImpact(paths, threshold * 20 + 1, call.signal);
  return count <= threshold || confirmBulkDeletion({ call, paths, count });
}

function answer(text: string, isError = false) {
  return { content: [{ type: 'text' as const, text }], isError };
}
