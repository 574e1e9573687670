import { ChevronRight, Ellipsis, type LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { type DropTarget, isMovable } from './drop-target.ts';
import type { SidebarRow } from './sidebar-rows.ts';

/** The action that a click on part of a row requests. The list handles it by event delegation. */
export type RowRequest = 'open' | 'menu' | 'add' | 'trash';

export interface RowState {
  row: SidebarRow;
  /** True when the row's task is shown in the main area. */
  isActive: boolean;
  /** True for the one row that the Tab key reaches. The arrow keys lead to the others. */
  isTabStop: boolean;
  isMenuOpen: boolean;
  dropMark: DropTarget['mark'] | undefined;
}

type PartProps = RowState & { className?: string; children?: ReactNode };

const dropMarks = {
  before: 'before:absolute before:inset-x-1 before:-top-px before:h-0.5 before:bg-accent',
  after: 'before:absolute before:inset-x-1 before:-bottom-px before:h-0.5 before:bg-accent',
  into: 'bg-accent-soft',
};

export function RowFrame(props: PartProps) {
  const { row, isActive, isMenuOpen, dropMark, className, children } = props;
  const isSection = row.type === 'section';
  return (
    <div
      data-key={row.key}
      draggable={isMovable(row)}
      className={classNames(
        'group relative flex h-8 items-center rounded-control',
        isActive ? 'bg-pressed' : !isSection && 'hover:bg-hover',
        !isActive && !isSection && isMenuOpen && 'bg-hover',
        dropMark && dropMarks[dropMark],
        className,
      )}
    >
      {children}
    </div>
  );
}

const roomForTools = {
  0: { always: '', pointed: '' },
  1: { always: 'pr-8', pointed: 'group-focus-within:pr-8 group-hover:pr-8' },
  2: { always: 'pr-14', pointed: 'group-focus-within:pr-14 group-hover:pr-14' },
};

/** Renders the button that opens a row, or expands and collapses one that has children. */
export function RowButton(props: PartProps & { isOpen?: boolean; toolCount?: 0 | 1 | 2 }) {
  const { isActive, isTabStop, isMenuOpen, isOpen, toolCount = 1, className, children } = props;
  return (
    <button
      type="button"
      data-request={'open' satisfies RowRequest}
      tabIndex={isTabStop ? 0 : -1}
      aria-current={isActive ? 'page' : undefined}
      aria-expanded={isOpen}
      className={classNames(
        'flex h-full min-w-0 flex-1 items-center gap-2 rounded-control px-2 text-left',
        roomForTools[toolCount][isMenuOpen ? 'always' : 'pointed'],
        className,
      )}
    >
      {children}
    </button>
  );
}

/** Shows the expand indicator while the row is hovered or focused. */
export function OpenMark({ isOpen }: { isOpen: boolean }) {
  return (
    <ChevronRight
      size={14}
      className={classNames(
        'invisible text-muted transition-transform group-focus-within:visible group-hover:visible',
        isOpen && 'rotate-90',
      )}
      aria-hidden
    />
  );
}

/** Renders a row's secondary action buttons. */
export function RowTools(props: PartProps & { name: string }) {
  const { isMenuOpen, isTabStop, name, children } = props;
  return (
    <span className="absolute right-1 flex">
      <RowTool
        request="menu"
        icon={Ellipsis}
        label={t('sidebar.more', { name })}
        isTabStop={isTabStop}
        isAlwaysSeen={isMenuOpen}
      />
      {children}
    </span>
  );
}

interface RowToolProps {
  request: RowRequest;
  icon: LucideIcon;
  label: string;
  isTabStop: boolean;
  /** Shows the button even when the row is neither hovered nor focused. */
  isAlwaysSeen?: boolean;
}

export function RowTool(props: RowToolProps) {
  const { request, icon: Icon, label, isTabStop, isAlwaysSeen } = props;
  return (
    <button
      type="button"
      data-request={request}
      aria-label={label}
      title={label}
      tabIndex={isTabStop ? 0 : -1}
      className={classNames(
        'flex size-6 items-center justify-center rounded-control text-muted hover:bg-pressed hover:text-ink',
        !isAlwaysSeen && 'opacity-0 group-focus-within:opacity-100 group-hover:opacity-100',
      )}
    >
      <Icon size={14} aria-hidden />
    </button>
  );
}
