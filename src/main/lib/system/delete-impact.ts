import { lstat, opendir } from 'node:fs/promises';
import path from 'node:path';
import { errorCode, errorMessage } from '#shared/errors.ts';

/** Counts the entries that a deletion would remove. It stops at the limit and follows no links. */
export async function countDeleteImpact(
  targets: readonly { path: string; recursive: boolean }[],
  limit: number,
  signal?: AbortSignal,
  onEntry?: (entry: string) => void,
): Promise<{ count: number; truncated: boolean }> {
  const counted = new Set<string>();
  async function visit(file: string, recursive: boolean): Promise<void> {
    if (signal?.aborted) throw signal.reason ?? new Error('删除数量预检已取消。');
    const entry = path.normalize(file);
    if (counted.has(entry)) return;
    const stats = await lstat(entry).catch((cause: unknown) => {
      if (errorCode(cause) === 'ENOENT') return undefined;
      throw new Error(`无法统计删除目标“${entry}”：${errorMessage(cause)}`, { cause });
    });
    if (!stats) return;
    counted.add(entry);
    onEntry?.(entry);
    if (!recursive || !stats.isDirectory() || counted.size >= limit) return;
    try {
      for await (const { name } of await opendir(entry)) {
        await visit(path.join(entry, name), true);
        if (counted.size >= limit) return;
      }
    } catch (cause) {
      throw new Error(`无法统计删除目录“${entry}”：${errorMessage(cause)}`, { cause });
    }
  }
  // A folder that is also named without recursion would otherwise hide its content from the count.
  for (const target of targets.toSorted((a, b) => Number(b.recursive) - Number(a.recursive))) {
    if (counted.size < limit) await visit(target.path, target.recursive);
  }
  return { count: counted.size, truncated: counted.size >= limit };
}
