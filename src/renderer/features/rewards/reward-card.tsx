import { Gift, type LucideIcon, X } from 'lucide-react';
import type { ReactNode } from 'react';
import { Card } from '#renderer/platform/design/card.tsx';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { t } from '#renderer/platform/locale/t.ts';

interface RewardCardProps {
  title: string;
  text: string;
  icon?: LucideIcon;
  /** Lets the user close the card. */
  onClose?: () => void;
  /** Buttons. */
  children?: ReactNode;
}

/** A quiet card above the message box of a new task. */
export function RewardCard({ title, text, icon: Icon = Gift, onClose, children }: RewardCardProps) {
  return (
    <Card
      role="group"
      aria-label={title}
      className={classNames(
        'mb-3 flex flex-wrap items-center gap-3 py-2 pl-3.5',
        onClose ? 'pr-2' : 'pr-3.5',
      )}
    >
      <Icon size={16} className="text-muted" aria-hidden />
      <p className="min-w-40 flex-1 wrap-anywhere">{text}</p>
      {children}
      {onClose && <IconButton icon={X} label={t('common.close')} onClick={onClose} />}
    </Card>
  );
}
