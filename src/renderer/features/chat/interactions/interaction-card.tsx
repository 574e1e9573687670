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
  /** Who asks, if it needs to be said. */
  requester?: string;
  count: number;
  children: ReactNode;
  /** The answers, the main one last. */
  footer: ReactNode;
  /** What the enter key does, where the footer has a button of the type "submit". */
  onSubmit?: () => void;
}

/** Stands below the messages and does not scroll with them, so that it is seen wherever one reads. */
export function InteractionFrame(props: InteractionFrameProps) {
  const { icon: Icon, title, requester, count, children, footer, onSubmit } = props;
  return (
    <section
      role="alertdialog"
      aria-label={title}
      className="my-1 flex min-h-0 animate-rise flex-col rounded-card border border-accent bg-raised"
    >
      <form
        className="contents"
        onSubmit={(event) => {
          event.preventDefault();
          onSubmit?.();
        }}
      >
        <div className="flex max-h-[45vh] flex-col gap-3 overflow-y-auto px-4 pt-3.5">
          <header className="flex items-center gap-2.5">
            <Icon size={16} className="text-accent" aria-hidden />
            <h2 className="font-medium">{title}</h2>
            <span className="min-w-0 flex-1 truncate text-right text-small text-muted">
              {requester}
            </span>
            {count > 1 && (
              <span className="text-small text-muted">
                {t('interaction.more', { count: count - 1 })}
              </span>
            )}
          </header>
          {children}
        </div>
        {/* The second click of a double click must not answer a question that nobody has read. */}
        <footer className="flex animate-settle flex-wrap items-center justify-end gap-2 px-4 pt-3 pb-4">
          {footer}
        </footer>
      </form>
    </section>
  );
}
