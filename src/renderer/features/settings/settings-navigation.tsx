import { t } from '#renderer/platform/locale/t.ts';
import { settingsGroups, type SettingsPage } from '#renderer/platform/workbench/contributions.ts';
import { SidebarItem } from '#renderer/platform/workbench/sidebar-item.tsx';

interface SettingsNavigationProps {
  pages: readonly SettingsPage[];
  currentId: string;
  onOpen: (id: string) => void;
}

/** Lists the settings pages by group. It scrolls by itself when there are more than fit. */
export function SettingsNavigation({ pages, currentId, onOpen }: SettingsNavigationProps) {
  return (
    <nav
      aria-label={t('settings.title')}
      className="sticky top-0 -mx-1 hidden max-h-[calc(100vh-3rem)] w-48 shrink-0 flex-col gap-4 self-start overflow-y-auto px-1 py-2 @2xl:flex"
    >
      {settingsGroups.map((group) => {
        const members = pages.filter((page) => page.group === group);
        if (members.length === 0) return null;
        const name = t(`settings.group.${group}`);
        return (
          <div key={group} role="group" aria-label={name} className="flex flex-col gap-0.5">
            <p aria-hidden className="px-2 pb-0.5 text-small font-medium text-muted">
              {name}
            </p>
            {members.map(({ id, title, icon }) => (
              <SidebarItem
                key={id}
                icon={icon}
                label={t(title)}
                isActive={id === currentId}
                onClick={() => onOpen(id)}
              />
            ))}
          </div>
        );
      })}
    </nav>
  );
}
