import { FileQuestion, Folder, type LucideIcon } from 'lucide-react';
import { iconOfFile } from '#renderer/platform/design/file-icon.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { lookupTable } from '#shared/lookup-table.ts';
import type { SourceResource } from './source-records.ts';

/** The largest number of resources in one import. */
export const maxSelectedSources = 50;

export interface SourceRow {
  id: string;
  title: string;
  kind: 'resource' | 'folder' | 'unsupported';
  icon: LucideIcon;
  /** Set for a resource that can be imported and opened. */
  hasChildren: boolean;
  /** Names the button that opens a resource with children. */
  childrenLabel?: string;
  /** Why the resource cannot be chosen. */
  disabledReason?: string;
}

interface RowOptions {
  selectedIds: readonly string[];
  /** The general names of the source's own kinds. */
  kindNames?: Partial<Record<string, string>>;
}

const icons = lookupTable<LucideIcon>({
  folder: Folder,
  document: iconOfFile('a.docx'),
  sheet: iconOfFile('a.xlsx'),
  slides: iconOfFile('a.pptx'),
  pdf: iconOfFile('a.pdf'),
  file: iconOfFile('a'),
});

/** Describes a resource of a source for the picker. */
export function toSourceResourceRow(
  resource: SourceResource,
  { selectedIds, kindNames = {} }: RowOptions,
): SourceRow {
  const { id, kind, can_import: canImport, has_children: hasChildren } = resource;
  const title = resource.title || id;
  const isFull = selectedIds.length >= maxSelectedSources && !selectedIds.includes(id);
  const row = {
    id,
    title,
    icon: icons[kindNames[kind] ?? kind] ?? FileQuestion,
    hasChildren: canImport && hasChildren,
    ...(hasChildren && { childrenLabel: t('spaceFeishu.openChildren', { title }) }),
  };
  if (canImport) {
    const reason = isFull && {
      disabledReason: t('spaces.sources.max', { max: maxSelectedSources }),
    };
    return { ...row, kind: 'resource', ...reason };
  }
  if (hasChildren) return { ...row, kind: 'folder' };
  return { ...row, kind: 'unsupported', disabledReason: t('spaces.sources.unsupported') };
}
