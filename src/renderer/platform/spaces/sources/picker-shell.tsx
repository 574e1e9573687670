import { ChevronRight, type LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { EmptyState } from '#renderer/platform/design/states.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { SourceRow } from './resource-row.ts';
import { CollaborationSpaceStatusPanel } from './status-panel.tsx';

export interface PickerFolder {
  id: string | undefined;
  label: string;
}

interface PickerShellProps {
  title: string;
  icon: LucideIcon;
  /** The open folder and those around it, outermost first. */
  folders: readonly PickerFolder[];
  onOpenFolder?: (folder: PickerFolder, index: number) => void;
  /** Stands above the list, for example a search field. */
  toolbar?: ReactNode;
  rows: readonly SourceRow[];
  selectedIds?: readonly string[];
  onSelect?: (row: SourceRow, isSelected: boolean) => void;
  onOpenRow?: (row: SourceRow) => void;
  isLoading?: boolean;
  /** Set if the list could not be loaded. */
  onRetry?: () => void;
  /** Replaces the list. */
  notice?: ReactNode;
  confirm: { label: string; isDisabled?: boolean; isBusy?: boolean; onClick?: () => void };
  onClose: () => void;
}

/** Lays out a dialog in which the user picks documents from the folders of a source. */
export function PickerShell(props: PickerShellProps) {
  const { title, folders, onOpenFolder, toolbar, confirm, onClose } = props;
  return (
    <Dialog
      isOpen
      width="wide"
      title={title}
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>{t('common.cancel')}</Button>
          <Button
            kind="primary"
            disabled={confirm.isDisabled}
            isBusy={confirm.isBusy}
            onClick={confirm.onClick}
          >
            {confirm.label}
          </Button>
        </>
      }
    >
      <div className="flex flex-wrap items-center gap-2 pb-2">
        <nav aria-label={t('spaces.drive.folders')} className="flex min-w-0 flex-1 items-center">
          {folders.map((folder, index) => (
            <span key={folder.id ?? ''} className="flex min-w-0 items-center">
              {index > 0 && <ChevronRight size={16} className="shrink-0 text-faint" aria-hidden />}
              <Button
                kind="quiet"
                size="small"
                disabled={index === folders.length - 1}
                className="min-w-0 truncate"
                onClick={() => onOpenFolder?.(folder, index)}
              >
                {folder.label}
              </Button>
            </span>
          ))}
        </nav>
        {toolbar}
      </div>
      <div className="flex h-80 flex-col overflow-y-auto">
        <PickerBody {...props} />
      </div>
    </Dialog>
  );
}

function PickerBody(props: PickerShellProps) {
  const { title, icon, rows, selectedIds = [], onSelect, onOpenRow } = props;
  const { isLoading, onRetry, notice } = props;
  if (isLoading) return <SkeletonLines label={t('design.loading')} />;
  if (onRetry) {
    return (
      <CollaborationSpaceStatusPanel
        message={t('spaceFeishu.loadFailed')}
        tone="error"
        primaryAction={{ label: t('spaceFeishu.retry'), onClick: onRetry }}
      />
    );
  }
  if (notice) return notice;
  if (rows.length === 0) return <EmptyState icon={icon} title={t('spaces.sources.empty')} />;
  return (
    <ul aria-label={title} className="divide-y divide-line">
      {rows.map((row) => (
        <ResourceRow
          key={row.id}
          row={row}
          isSelected={selectedIds.includes(row.id)}
          onSelect={(isSelected) => onSelect?.(row, isSelected)}
          onOpen={() => onOpenRow?.(row)}
        />
      ))}
    </ul>
  );
}

interface ResourceRowProps {
  row: SourceRow;
  isSelected: boolean;
  onSelect: (isSelected: boolean) => void;
  onOpen: () => void;
}

function ResourceRow({ row, isSelected, onSelect, onOpen }: ResourceRowProps) {
  const { title, kind, icon: Icon, hasChildren, childrenLabel, disabledReason } = row;
  const name = (
    <>
      <Icon size={16} className="shrink-0 text-muted" aria-hidden />
      <span className="min-w-0 flex-1 truncate">{title}</span>
    </>
  );
  if (kind === 'folder') {
    return (
      <li>
        <button
          type="button"
          aria-label={childrenLabel}
          className="flex h-10 w-full items-center gap-3 rounded-control px-2 text-left hover:bg-hover"
          onClick={onOpen}
        >
          {name}
          <ChevronRight size={16} className="text-faint" aria-hidden />
        </button>
      </li>
    );
  }
  return (
    <li className="flex h-10 items-center gap-1 px-2">
      <label className="flex min-w-0 flex-1 items-center gap-3">
        <input
          type="checkbox"
          className="size-4 shrink-0 accent-accent"
          checked={isSelected}
          disabled={disabledReason !== undefined}
          onChange={({ target }) => onSelect(target.checked)}
        />
        {name}
        {disabledReason && <span className="text-small text-muted">{disabledReason}</span>}
      </label>
      {hasChildren && (
        <IconButton icon={ChevronRight} label={childrenLabel ?? title} onClick={onOpen} />
      )}
    </li>
  );
}
