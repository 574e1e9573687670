import { useQuery } from '@tanstack/react-query';
import { useAtom, useAtomValue } from 'jotai';
import { X } from 'lucide-react';
import * as z from 'zod';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { openExternal } from '#renderer/platform/design/open-external.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { storedAtom } from '#renderer/platform/storage/page-storage.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { internationalOrigins } from '#shared/profile/origins.ts';
import type { SkillAnnouncement } from '#shared/skills/market-records.ts';

/** Explains announcements whose links have no address of their own. */
const announcementPage = `${internationalOrigins.docs}/skills`;
const freshForMs = 180_000;
const dismissedAtom = storedAtom('dismissed-skill-announcements', z.array(z.string()), []);

/** Shows what the market has to announce until the user dismisses it. */
export function AnnouncementBanner() {
  const { skills } = useRpc();
  const lang = useAtomValue(languageAtom).startsWith('zh') ? 'zh' : 'en';
  const [dismissed, setDismissed] = useAtom(dismissedAtom);
  const announcements = useQuery({
    ...skills.getAnnouncements.queryOptions({ lang }),
    staleTime: freshForMs,
    refetchOnWindowFocus: true,
  });
  const items = announcements.data?.items ?? [];
  return items
    .filter(({ id }) => !dismissed.includes(id))
    .map((announcement) => (
      <Notice
        key={announcement.id}
        tone="info"
        action={
          <IconButton
            icon={X}
            size="small"
            label={t('skills.announcement.dismiss')}
            onClick={() => setDismissed([...dismissed, announcement.id])}
          />
        }
      >
        <Announcement {...announcement} />
      </Notice>
    ));
}

function Announcement({ title, text, links = [] }: SkillAnnouncement) {
  return (
    <>
      <span className="font-medium">{title}</span> {text}
      {links.map(({ label, target }) => (
        <button
          key={target}
          type="button"
          className="ml-2 font-medium text-accent hover:underline"
          onClick={() => followLink(target)}
        >
          {label}
        </button>
      ))}
    </>
  );
}

/** Opens a settings page for "openSettings:<page>", and an address in the browser. */
export function followLink(target: string): void {
  const [action, page = 'preferences'] = target.split(':');
  if (action?.startsWith('openSettings')) {
    commandRegistry
      .execute(RENDERER_COMMANDS.SETTINGS_OPEN, page || 'preferences')
      .catch(showErrorToast);
    return;
  }
  void openExternal(action === 'copy' ? announcementPage : target);
}
