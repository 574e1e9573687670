import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { t } from '#renderer/platform/locale/t.ts';
import type { InteractionResponse, PendingInteraction } from '#shared/chat-session/interactions.ts';

export interface InteractionCardProps {
  interaction: PendingInteraction;
  /** How many wait, this one included. */
  count: number;
  isBusy: boolean;
  onRespond: (response: InteractionResponse) => void;
}

interface InteractionFrameProps {
  icon: LucideIcon;
  title: string;
  count: number;
  children: ReactNode;
  /** The answers, the main one last. */
  footer: ReactNode;
}

/** Stands directly above the composer, so that it is seen wherever one reads. */
export function InteractionFrame(props: InteractionFrameProps) {
  const { icon: Icon, title, count, children, footer } = props;
  return (
    <section
      role="alertdialog"
      aria-label={title}
      className="mb-2 animate-rise rounded-card border border-accent bg-raised"
    >
      <div className="flex max-h-[45vh] flex-col gap-3 overflow-y-auto px-4 pt-3.5">
        <header className="flex items-center gap-2.5">
          <Icon size={16} className="text-accent" aria-hidden />
          <h3 className="flex-1 font-medium">{title}</h3>
          {count > 1 && (
            <span className="text-small text-muted">
              {t('interaction.more', { count: count - 1 })}
            </span>
          )}
        </header>
        {children}
      </div>
      <footer className="flex flex-wrap items-center justify-end gap-2 p-3">{footer}</footer>
    </section>
  );
}
