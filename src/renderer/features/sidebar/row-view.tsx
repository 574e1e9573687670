import {
  AppWindow,
  CalendarClock,
  Laptop,
  Link2,
  type LucideIcon,
  MonitorCog,
  Plus,
  SquarePen,
  Trash2,
  UserRoundPlus,
} from 'lucide-react';
import { memo } from 'react';
import { ProjectIcon } from '#renderer/platform/projects/project-icon.tsx';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { ChannelMark } from '#renderer/platform/im-channels/channel-mark.tsx';
import { channelNameOf } from '#renderer/platform/im-channels/channel-names.ts';
import { formatDay, formatMoment, formatShortDate } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { ChannelFailureMark } from './channel-failure-mark.tsx';
import { nameOfDay } from './group-by-day.ts';
import { MissingFolderMark } from './missing-folder-mark.tsx';
import {
  OpenMark,
  RowButton,
  RowFrame,
  type RowRequest,
  type RowState,
  RowTool,
  RowTools,
} from './row-parts.tsx';
import { TaskMark } from './task-mark.tsx';
import { nameOf } from '#renderer/platform/tasks/use-sidebar-actions.ts';
import { isBackgroundTask } from '#renderer/platform/cloud-tasks/background-task.ts';
import { placeOfComputer } from '#renderer/platform/cloud-tasks/remote-project.ts';
import type { OtherComputer } from '#shared/device-sync/directory.ts';
import type { SidebarTask } from '#shared/sidebar/sidebar-records.ts';
import type { LabelKey } from '#shared/locale/page-texts.ts';
import type { SidebarRow, SidebarSection } from './sidebar-rows.ts';

type RowViewProps = RowState & { today: Date };

/** The indentation at each depth: a task can be in a project, in a group, or in both. */
const indents = [undefined, 'pl-8', 'pl-14'];

/** The buttons that some sections have beside their menu. */
const sectionTools: Partial<
  Record<SidebarSection, { request: RowRequest; icon: LucideIcon; label: LabelKey }>
> = {
  projects: { request: 'add', icon: Plus, label: 'projects.new' },
  channels: { request: 'add', icon: Plus, label: 'channels.sidebar.setUp' },
  recent: { request: 'trash', icon: Trash2, label: 'putAway.trash' },
};

/** Renders one row. It is memoised, so it renders again only when its visible data changes. */
export const RowView = memo(function RowView(props: RowViewProps) {
  const { row, today } = props;
  switch (row.type) {
    case 'section':
      return <SectionRow {...props} row={row} />;
    case 'day':
      return (
        <p data-key={row.key} className="px-2 pt-2 pb-1 text-small text-muted">
          {nameOfDay(row.day, today)}
        </p>
      );
    case 'hint':
      return <p className="px-2 py-1 text-small text-muted">{t(row.text)}</p>;
    case 'project':
      return <ProjectRow {...props} row={row} />;
    case 'remote-project':
      return <RemoteProjectRow {...props} row={row} />;
    case 'group':
      return <GroupRow {...props} row={row} />;
    case 'task':
    case 'background': {
      const { task, isNested } = row;
      const indent = indents[Number(isNested) + Number(task.group !== undefined)];
      // The runs of a schedule would otherwise all have its name.
      const isRun = task.group !== undefined && task.name === task.group.name;
      const name = isRun ? nameOfRun(task.createdAt, today) : nameOf(task);
      return (
        <RowFrame {...props}>
          <RowButton {...props} className={indent}>
            <span
              title={name}
              className={classNames('flex-1 truncate', task.isUnread && 'font-medium')}
            >
              {name}
            </span>
            {row.type === 'background' && <PlaceMark computer={row.task.item.computer} />}
            <TaskMark task={task} />
          </RowButton>
          <RowTools {...props} name={name} />
        </RowFrame>
      );
    }
    case 'channel':
      return (
        <RowFrame {...props}>
          <RowButton {...props} isOpen={row.isOpen} toolCount={0}>
            <ChannelMark channelId={row.channelId} size={16} className="shrink-0 text-muted" />
            <span className="truncate">{channelNameOf(row.channelId)}</span>
            <OpenMark isOpen={row.isOpen} />
            <ChannelFailureMark channelId={row.channelId} />
          </RowButton>
        </RowFrame>
      );
    case 'app':
      return <AppRow {...props} row={row} />;
    case 'conversation':
      return <ConversationRow {...props} row={row} />;
    case 'requests':
      return (
        <RowFrame {...props}>
          <RowButton {...props} toolCount={0} className="font-medium text-accent">
            <UserRoundPlus size={16} className="shrink-0" aria-hidden />
            <span className="truncate">{t('channels.sidebar.requests', { count: row.count })}</span>
          </RowButton>
        </RowFrame>
      );
    case 'rest':
      return (
        <RowFrame {...props}>
          <RowButton {...props} toolCount={0} className="pl-8 text-muted">
            {t('sidebar.showAll', { count: row.count })}
          </RowButton>
        </RowFrame>
      );
  }
}, areEqual);

/** The props of one kind of row. */
type RowOf<Type extends SidebarRow['type']> = RowState & {
  row: Extract<SidebarRow, { type: Type }>;
};

function SectionRow(props: RowOf<'section'>) {
  const { row, isTabStop } = props;
  const name = t(`sidebar.${row.section}`);
  const tool = sectionTools[row.section];
  return (
    <div className="pt-3">
      <RowFrame {...props}>
        <RowButton
          {...props}
          isOpen={row.isOpen}
          toolCount={tool ? 2 : 1}
          className="text-small font-medium text-muted"
        >
          {name}
          <OpenMark isOpen={row.isOpen} />
        </RowButton>
        <RowTools {...props} name={name}>
          {tool && <RowTool {...tool} label={t(tool.label)} isTabStop={isTabStop} isAlwaysSeen />}
        </RowTools>
      </RowFrame>
    </div>
  );
}

function ProjectRow(props: RowOf<'project'>) {
  const { row, isTabStop } = props;
  const { project, isOpen } = row;
  const { name } = project;
  return (
    <RowFrame {...props}>
      <RowButton {...props} isOpen={isOpen} toolCount={2}>
        <ProjectIcon {...project} />
        <span className="truncate">{name}</span>
        <OpenMark isOpen={isOpen} />
        {isOpen && <MissingFolderMark project={project} />}
      </RowButton>
      <RowTools {...props} name={name}>
        <RowTool
          request="add"
          icon={SquarePen}
          label={t('projects.newTask', { name })}
          isTabStop={isTabStop}
        />
      </RowTools>
    </RowFrame>
  );
}

function RemoteProjectRow(props: RowOf<'remote-project'>) {
  const { row } = props;
  const { project, isOpen } = row;
  return (
    <RowFrame {...props}>
      <RowButton {...props} isOpen={isOpen}>
        <ProjectIcon {...project} />
        <span className="truncate">{project.name}</span>
        <OpenMark isOpen={isOpen} />
        <span className="flex-1" />
        <PlaceMark computer={project.computer} />
      </RowButton>
      <RowTools {...props} name={project.name} />
    </RowFrame>
  );
}

function GroupRow(props: RowOf<'group'>) {
  const { row } = props;
  return (
    <RowFrame {...props}>
      <RowButton {...props} isOpen={row.isOpen} className={row.isNested ? 'pl-8' : undefined}>
        <CalendarClock size={16} className="shrink-0 text-muted" aria-hidden />
        <span className="truncate">{row.name}</span>
        <OpenMark isOpen={row.isOpen} />
        {!row.isOpen && <TaskMark task={row.task} />}
      </RowButton>
      {!isOnOtherComputer(row.task) && <RowTools {...props} name={row.name} />}
    </RowFrame>
  );
}

function AppRow(props: RowOf<'app'>) {
  const { row, isTabStop } = props;
  return (
    <RowFrame {...props}>
      <RowButton {...props} isOpen={row.isOpen} toolCount={row.isAvailable ? 1 : 0}>
        <AppWindow size={16} className="shrink-0 text-muted" aria-hidden />
        <span className="truncate">{row.name}</span>
        <OpenMark isOpen={row.isOpen} />
      </RowButton>
      {row.isAvailable && (
        <span className="absolute right-1 flex">
          <RowTool
            request="add"
            icon={SquarePen}
            label={t('projects.newTask', { name: row.name })}
            isTabStop={isTabStop}
          />
        </span>
      )}
    </RowFrame>
  );
}

function ConversationRow(props: RowOf<'conversation'>) {
  const { row } = props;
  const { name, task, boundToName, isStartedTask, isPinned } = row;
  const level = isPinned ? 0 : 1;
  return (
    <RowFrame {...props}>
      <RowButton {...props} className={indents[isStartedTask ? 2 : level]}>
        <span
          title={name}
          className={classNames('flex-1 truncate', task.isUnread && 'font-medium')}
        >
          {name}
        </span>
        {boundToName !== undefined && <BoundMark name={boundToName} />}
        <TaskMark task={task} />
      </RowButton>
      <RowTools {...props} name={name} />
    </RowFrame>
  );
}

/** Returns a name such as "Today, 9:00" or "Mar 5, 9:00". */
function nameOfRun(start: Date, today: Date): string {
  const isToday = start.toDateString() === today.toDateString();
  const day = isToday ? formatDay(start, today) : formatShortDate(start, today);
  return formatMoment(start, day);
}

function isOnOtherComputer(task: SidebarTask): boolean {
  return isBackgroundTask(task) && task.item.computer !== undefined;
}

/** Says that the task goes on without the window, or on which computer it is. */
function PlaceMark({ computer }: { computer: OtherComputer | undefined }) {
  const text = computer ? placeOfComputer(computer) : t('taskEnvironment.background.short');
  const Icon = computer ? Laptop : MonitorCog;
  return (
    <span title={text} className="shrink-0">
      <Icon size={14} className="text-faint" aria-hidden />
      <span className="sr-only">{text}</span>
    </span>
  );
}

/** Says that a task of the desktop talks to the conversation. */
function BoundMark({ name }: { name: string }) {
  const text = t('channels.binding.mark', { name });
  return (
    <span title={text} className="shrink-0">
      <Link2 size={14} className="text-muted" aria-hidden />
      <span className="sr-only">{text}</span>
    </span>
  );
}

/** Compares rows by content, because every change creates new row objects. */
function areEqual(before: RowViewProps, after: RowViewProps): boolean {
  const { row: rowBefore, ...restBefore } = before;
  const { row: rowAfter, ...restAfter } = after;
  return isShallowEqual(rowBefore, rowAfter) && isShallowEqual(restBefore, restAfter);
}

function isShallowEqual(before: object, after: object): boolean {
  const known = new Map(Object.entries(before));
  const entries = Object.entries(after);
  return (
    entries.length === known.size &&
    entries.every(([name, value]) => Object.is(known.get(name), value))
  );
}
