import { type Stats } from 'node:fs';
import { lstat, readFile, realpath } from 'node:fs/promises';
import path from 'node:path';
import { assertLocalIdentityScope, requireDataOwner } from '#main/auth/identity/scope.ts';
import { openExamined } from '#main/lib/system/open-examined.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

const sectionNames = ['core', 'chart', 'diagram', 'form'];

/** Reads a template. Refuses links, hard-linked files, and a file that is swapped before it is opened. */
export async function readWidgetTemplateSafely(file: string): Promise<string> {
  const scope = requireDataOwner();
  if (!scope) return readFile(file, 'utf8');
  const directory = path.dirname(path.resolve(file));
  await assertPhysicalDirectory(directory);
  const named = await lstat(file);
  if (!isSingleFile(named)) throw new CodedError('WIDGET_TEMPLATE_UNSAFE');
  const handle = await openExamined(file, named);
  if (!handle) throw new CodedError('WIDGET_TEMPLATE_CHANGED');
  try {
    if (!isSingleFile(await handle.stat())) throw new CodedError('WIDGET_TEMPLATE_CHANGED');
    const text = await handle.readFile('utf8');
    await assertPhysicalDirectory(directory);
    assertLocalIdentityScope(scope);
    return text;
  } finally {
    await handle.close();
  }
}

function isSingleFile(stats: Stats): boolean {
  return stats.isFile() && stats.nlink === 1;
}

async function assertPhysicalDirectory(directory: string): Promise<void> {
  if ((await realpath(directory)) !== directory) throw new CodedError('WIDGET_TEMPLATE_UNSAFE');
}

/** Returns the core guidelines, followed by each requested section that exists. */
export async function loadWidgetGuidelineSections(
  requested: readonly string[],
  { resourceDirectory, log }: { resourceDirectory: string; log: CategoryLogger },
): Promise<string> {
  const file = path.join(resourceDirectory, 'widget-guidelines', 'guidelines.md');
  const text = await readFile(file, 'utf8').catch((error: unknown) => {
    log.error('Failed to load guidelines', { error: errorMessage(error) });
    throw error;
  });
  const sections = text.split(/^---\r?$/m);
  return [...new Set(['core', ...requested])]
    .flatMap((name) => sections[sectionNames.indexOf(name)]?.trim() || [])
    .join('\n\n---\n\n');
}
