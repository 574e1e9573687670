import { ChevronRight } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { t } from '#renderer/platform/locale/t.ts';
import { settingsGroups, type SettingsPage } from '#renderer/platform/workbench/contributions.ts';
import { SidebarItem } from '#renderer/platform/workbench/sidebar-item.tsx';
import type { LabelKey } from '#shared/locale/page-texts.ts';

interface SettingsNavigationProps {
  pages: readonly SettingsPage[];
  currentId: string;
  onOpen: (id: string) => void;
}

/** Lists the settings pages by group. It scrolls by itself when there are more than fit. */
export function SettingsNavigation({ pages, currentId, onOpen }: SettingsNavigationProps) {
  const [isUnfolded, setIsUnfolded] = useState(false);
  return (
    <nav
      aria-label={t('settings.title')}
      className="sticky top-0 -mx-1 hidden max-h-[calc(100vh-3rem)] w-48 shrink-0 flex-col gap-4 self-start overflow-y-auto px-1 py-2 @2xl:flex"
    >
      {settingsGroups.map((group) => {
        const members = pages.filter((page) => page.group === group);
        if (members.length === 0) return null;
        if (group === 'advanced' && !isUnfolded && members.every(({ id }) => id !== currentId)) {
          return (
            <SidebarItem
              key={group}
              icon={ChevronRight}
              label={t('settings.group.advanced')}
              aria-expanded={false}
              onClick={() => setIsUnfolded(true)}
            />
          );
        }
        return (
          <AgentsSettingsNavSection key={group} titleKey={`settings.group.${group}`}>
            {members.map(({ id, title, icon }) => (
              <SidebarItem
                key={id}
                icon={icon}
                label={t(title)}
                isActive={id === currentId}
                onClick={() => onOpen(id)}
              />
            ))}
          </AgentsSettingsNavSection>
        );
      })}
    </nav>
  );
}

interface NavSectionProps {
  titleKey: LabelKey;
  onTitleClick?: () => void;
  children: ReactNode;
}

function AgentsSettingsNavSection({ titleKey, onTitleClick, children }: NavSectionProps) {
  const Title = onTitleClick ? 'button' : 'p';
  return (
    <div role="group" aria-label={t(titleKey)} className="flex flex-col gap-0.5">
      <Title
        {...(onTitleClick
          ? { type: 'button', tabIndex: -1, onClick: onTitleClick }
          : { 'aria-hidden': true })}
        className="px-2 pb-0.5 text-left text-small font-medium text-muted"
      >
        {t(titleKey)}
      </Title>
      {children}
    </div>
  );
}
