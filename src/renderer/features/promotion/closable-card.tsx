import { useAtom } from 'jotai';
import { type LucideIcon, X } from 'lucide-react';
import type { ReactNode } from 'react';
import * as z from 'zod/mini';
import { Card } from '#renderer/platform/design/card.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { storedAtom } from '#renderer/platform/storage/page-storage.ts';

const maxRemembered = 50;

const closedCardsAtom = storedAtom('closed-campaign-cards', z.array(z.string()), []);

interface ClosableCardProps {
  id: string;
  title: string;
  icon: LucideIcon;
  children: ReactNode;
}

/** A quiet card of a campaign. Once the user has closed it, it does not come back. */
export function ClosableCard({ id, title, icon: Icon, children }: ClosableCardProps) {
  const { identityKey } = usePageSession().scope;
  const [closed, setClosed] = useAtom(closedCardsAtom);
  const key = `${identityKey} ${id}`;
  if (closed.includes(key)) return null;
  return (
    <Card role="group" aria-label={title} className="mb-3 flex items-center gap-3 py-2 pr-2 pl-3.5">
      <Icon size={16} className="shrink-0 text-muted" aria-hidden />
      <div className="flex min-w-0 flex-1 flex-wrap items-center gap-x-4 gap-y-2">{children}</div>
      <IconButton
        icon={X}
        label={t('home.notice.close', { title })}
        onClick={() => setClosed([...closed, key].slice(-maxRemembered))}
      />
    </Card>
  );
}
