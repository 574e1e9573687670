import { Ellipsis, ExternalLink } from 'lucide-react';
import { useIsLayoutSettled, useWindowLayout } from '#renderer/platform/workbench/window-layout.ts';
import { Menu } from '#renderer/platform/design/menu.tsx';
import { openExternal } from '#renderer/platform/design/open-external.ts';
import { usePageTracking } from '#renderer/platform/identity/use-page-tracking.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { type MainView, useMainView } from '#renderer/platform/workbench/navigation.ts';
import { SidebarItem } from '#renderer/platform/workbench/sidebar-item.tsx';
import { useSidebarEntries } from '#renderer/platform/workbench/use-sidebar-entries.ts';
import { CRON_EVENTS } from '#shared/tracking-events/cron.ts';

/** More rows than this would squeeze the task list. */
const maxRows = 6;

/** Renders the contributed links to main views. Secondary ones, and those that do not fit, go into a "More" menu. */
export function SidebarEntries() {
  const entries = useSidebarEntries().filter(({ isPart }) => !isPart);
  const current = useMainView(mainNavigation);
  const track = usePageTracking();
  const main = entries.filter(({ isSecondary }) => !isSecondary);
  const visible = main.length > maxRows ? main.slice(0, maxRows - 1) : main;
  const overflow = entries.filter((entry) => !visible.includes(entry));
  const links = (useWindowLayout()?.links ?? []).filter(({ embeddedAppId }) => !embeddedAppId);
  const groups = new Set(links.map(({ group }) => group));
  const open = (view: MainView): void => {
    if (view.type === 'cron') track({ event_type: CRON_EVENTS.SIDEBAR_CLICK });
    mainNavigation.navigate(view);
  };
  // Entries that move would be missed by whoever clicks early.
  if (!useIsLayoutSettled()) return null;
  return (
    <>
      {visible.map(({ view, label, icon, relatedViews = [], badge: Badge }) => (
        <SidebarItem
          key={keyOf(view)}
          icon={icon}
          label={label}
          badge={Badge && <Badge />}
          isActive={
            keyOf(view) === keyOf(current) || relatedViews.some((type) => type === keyOf(current))
          }
          onClick={() => open(view)}
        />
      ))}
      {overflow.length + links.length > 0 && (
        <Menu
          entries={[
            ...overflow.map(({ view, label, icon }) => ({
              icon,
              label,
              onSelect: () => open(view),
            })),
            ...Array.from(groups, (heading) => [
              ...(heading ? [{ heading }] : []),
              ...links
                .filter(({ group }) => group === heading)
                .map(({ name, url }) => ({
                  icon: ExternalLink,
                  label: name,
                  onSelect: () => void openExternal(url),
                })),
            ]).flat(),
          ]}
        >
          <SidebarItem
            icon={Ellipsis}
            label={t('workbench.more')}
            isActive={overflow.some(({ view }) => keyOf(view) === keyOf(current))}
          />
        </Menu>
      )}
    </>
  );
}

/** Only web applications have several entries that lead to the same type of view. */
function keyOf(view: MainView): string {
  if (view.type !== 'embedded-app') return view.type;
  return view.replacedView ?? `${view.type} ${view.route}`;
}
