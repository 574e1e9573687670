import {
  AppWindow,
  BookOpen,
  Bot,
  Blocks,
  BriefcaseBusiness,
  CalendarClock,
  CircleEllipsis,
  File,
  Globe,
  ListTodo,
  type LucideIcon,
  MessageSquareText,
  Plug,
  Waypoints,
  Wrench,
} from 'lucide-react';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { joinNames } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { type AppAccess, findNewAccess } from '#shared/apps/access.ts';

const icons: Record<AppAccess['kind'], LucideIcon> = {
  view: AppWindow,
  tools: Wrench,
  agent: Bot,
  skills: BookOpen,
  work: BriefcaseBusiness,
  files: File,
  network: Globe,
  hooks: Waypoints,
  tasks: ListTodo,
  schedules: CalendarClock,
  apps: Blocks,
  chat: MessageSquareText,
  connectors: Plug,
  other: CircleEllipsis,
};

interface AppAccessListProps {
  access: readonly AppAccess[];
  /** What the installed version may do already. The rest is marked as new. */
  known?: readonly AppAccess[];
}

/** Says in plain words what an application may do. */
export function AppAccessList({ access, known }: AppAccessListProps) {
  const added = known && findNewAccess(access, known);
  return (
    <>
      <ul className="mb-3 space-y-2">
        {access.map((item) => {
          const Icon = icons[item.kind];
          return (
            <li key={item.kind} className="flex gap-2.5">
              <Icon size={16} className="mt-0.5 shrink-0 text-muted" aria-hidden />
              <span className={classNames(added?.includes(item) && 'font-medium')}>
                {describeAccess(item)}
                {added?.includes(item) && (
                  <span className="ml-2 text-small text-warning">{t('apps.access.new')}</span>
                )}
              </span>
            </li>
          );
        })}
      </ul>
      <p className="mb-4 text-small text-muted">{t('apps.access.confined')}</p>
    </>
  );
}

export function describeAccess(item: AppAccess): string {
  if (!('names' in item)) return t(`apps.access.${item.kind}`);
  return t(`apps.access.${item.kind}`, { names: joinNames(item.names) });
}
