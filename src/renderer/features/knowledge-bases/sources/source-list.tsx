import {
  ChevronDown,
  ChevronRight,
  FileText,
  Folder,
  Globe,
  type LucideIcon,
  RotateCw,
  Trash2,
} from 'lucide-react';
import { memo, useState } from 'react';
import { cardFrame } from '#renderer/platform/design/card.tsx';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { Status } from '#renderer/platform/design/status.tsx';
import { useRemovedRowFocus } from '#renderer/platform/design/use-removed-row-focus.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { escapeHidden } from '#shared/hidden-characters.ts';
import type { NotebookSource } from '#shared/knowledge-bases/records.ts';
import { buildSourceTree, displayNameOf, isSameSource, rootKey } from '../notebook/source-tree.ts';
import { useSourceFailure } from './use-source-failure.ts';

interface SourceListProps {
  sources: readonly NotebookSource[];
  /** Shows only the sources whose names contain it, without their folders. */
  filter: string;
  canEdit: boolean;
  selected: ReadonlySet<string>;
  onSelect: (id: string, isSelected: boolean) => void;
  onOpen: (source: NotebookSource) => void;
  onDelete: (source: NotebookSource) => void;
  onRetry: (source: NotebookSource) => void;
}

interface Row {
  source: NotebookSource;
  depth: number;
}

/** Lists the documents of a notebook below their folders. */
export function SourceList({ sources, filter, selected, ...rowProps }: SourceListProps) {
  const [closed, setClosed] = useState<ReadonlySet<string>>(new Set());
  const rows = filter ? findByName(sources, filter) : listVisible(sources, closed);
  if (rows.length === 0) return <p className="text-muted">{t('knowledgeBase.search.none')}</p>;
  const toggle = (id: string): void =>
    setClosed((before) => {
      const after = new Set(before);
      if (!after.delete(id)) after.add(id);
      return after;
    });
  return (
    <ul
      aria-label={t('knowledgeBase.documents')}
      className={classNames(cardFrame, 'divide-y divide-line')}
    >
      {rows.map((row) => (
        <SourceRow
          key={row.source.id}
          {...row}
          {...rowProps}
          isClosed={closed.has(row.source.id)}
          isSelected={selected.has(row.source.id)}
          onToggle={toggle}
        />
      ))}
    </ul>
  );
}

function findByName(sources: readonly NotebookSource[], filter: string): Row[] {
  const words = filter.toLowerCase();
  return sources
    .filter((source) => !source.isDir && displayNameOf(source).toLowerCase().includes(words))
    .map((source) => ({ source, depth: 0 }));
}

function listVisible(sources: readonly NotebookSource[], closed: ReadonlySet<string>): Row[] {
  const { childrenByParentId } = buildSourceTree(sources);
  const listBelow = (parent: string, depth: number): Row[] =>
    (childrenByParentId.get(parent) ?? []).flatMap((source) => [
      { source, depth },
      ...(closed.has(source.id) ? [] : listBelow(source.id, depth + 1)),
    ]);
  return listBelow(rootKey, 0);
}

/** The other failures would only repeat themselves. */
const retriable = /^(?:damaged|unreachable)$/;

interface SourceRowProps extends Row, Omit<SourceListProps, 'sources' | 'filter' | 'selected'> {
  isClosed: boolean;
  isSelected: boolean;
  onToggle: (id: string) => void;
}

/** While new files are read, the list reloads every second. Only the rows that have changed render again. */
const SourceRow = memo(
  SourceRowContent,
  (before, after) =>
    isSameSource(before.source, after.source) &&
    before.depth === after.depth &&
    before.canEdit === after.canEdit &&
    before.isClosed === after.isClosed &&
    before.isSelected === after.isSelected,
);

function SourceRowContent(props: SourceRowProps) {
  const { source, depth, isClosed, onToggle, canEdit, isSelected, onSelect } = props;
  const { onOpen, onDelete, onRetry } = props;
  const { id, isDir, sourceType } = source;
  const row = useRemovedRowFocus();
  const name = escapeHidden(displayNameOf(source));
  const fileIcon = sourceType === 'link' ? Globe : FileText;
  const Icon: LucideIcon = isDir ? Folder : fileIcon;
  const Chevron = isClosed ? ChevronRight : ChevronDown;
  return (
    <li
      ref={row}
      className="flex min-h-12 items-center gap-3 pr-2 pl-3"
      style={{ paddingInlineStart: `${12 + depth * 20}px` }}
    >
      {canEdit && (
        <input
          type="checkbox"
          aria-label={t('knowledgeBase.select', { name })}
          className="size-4 shrink-0 accent-accent"
          checked={isSelected}
          onChange={({ target }) => onSelect(id, target.checked)}
        />
      )}
      <button
        type="button"
        {...(isDir && {
          'aria-expanded': !isClosed,
          'aria-label': t('knowledgeBase.expand', { name }),
        })}
        className="flex min-w-0 flex-1 items-center gap-2 rounded-control py-2 text-left"
        onClick={() => (isDir ? onToggle(id) : onOpen(source))}
      >
        {isDir && <Chevron size={16} className="shrink-0 text-muted" aria-hidden />}
        <Icon size={16} className="shrink-0 text-muted" aria-hidden />
        <span className="min-w-0">
          <span className="block truncate" title={name}>
            {name}
          </span>
          <SourceState source={source} />
        </span>
      </button>
      {canEdit && retriable.test(source.errorMessage ?? '') && source.status === 'failed' && (
        <IconButton
          icon={RotateCw}
          label={t('knowledgeBase.retry', { name })}
          onClick={() => onRetry(source)}
        />
      )}
      {canEdit && (
        <IconButton
          icon={Trash2}
          label={t('knowledgeBase.delete.item', { name })}
          onClick={() => onDelete(source)}
        />
      )}
    </li>
  );
}

function SourceState({ source }: { source: NotebookSource }) {
  const describeFailure = useSourceFailure();
  if (source.status === 'processing') {
    return <Status tone="busy">{t('knowledgeBase.status.processing')}</Status>;
  }
  return source.status === 'failed' ? (
    <Status tone="error">{describeFailure(source)}</Status>
  ) : null;
}
