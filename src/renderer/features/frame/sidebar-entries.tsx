import { Ellipsis } from 'lucide-react';
import { Menu } from '#renderer/platform/design/menu.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { useMainView } from '#renderer/platform/workbench/navigation.ts';
import { SidebarItem } from '#renderer/platform/workbench/sidebar-item.tsx';
import { useSidebarEntries } from '#renderer/platform/workbench/use-sidebar-entries.ts';

/** More rows than this would squeeze the task list. */
const maxRows = 5;

/** Renders the contributed links to main views. Those that do not fit go into a "More" menu. */
export function SidebarEntries() {
  const entries = useSidebarEntries();
  const { type: currentType } = useMainView(mainNavigation);
  const visible = entries.length > maxRows ? entries.slice(0, maxRows - 1) : entries;
  const overflow = entries.slice(visible.length);
  return (
    <>
      {visible.map(({ view, title, icon, relatedViews = [], badge: Badge }) => (
        <SidebarItem
          key={view.type}
          icon={icon}
          label={t(title)}
          badge={Badge && <Badge />}
          isActive={view.type === currentType || relatedViews.includes(currentType)}
          onClick={() => mainNavigation.navigate(view)}
        />
      ))}
      {overflow.length > 0 && (
        <Menu
          entries={overflow.map(({ view, title, icon }) => ({
            icon,
            label: t(title),
            onSelect: () => mainNavigation.navigate(view),
          }))}
        >
          <SidebarItem
            icon={Ellipsis}
            label={t('workbench.more')}
            isActive={overflow.some(({ view }) => view.type === currentType)}
          />
        </Menu>
      )}
    </>
  );
}
