import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { t } from '../locale/t.ts';
import type {
  InteractionResponse,
  PendingApproval,
  PendingInteraction,
} from '#shared/chat-session/interactions.ts';

export interface InteractionCardProps<Asked extends PendingInteraction = PendingInteraction> {
  interaction: Asked;
  /** The number of pending interactions, including this one. */
  count: number;
  isBusy: boolean;
  onRespond: (response: InteractionResponse) => void;
}

export type ApprovalCardProps = InteractionCardProps<PendingApproval>;

interface InteractionFrameProps {
  icon: LucideIcon;
  title: string;
  count: number;
  children: ReactNode;
  /** The buttons, with the primary one last. */
  footer: ReactNode;
  /** Called on Enter if the footer has a submit button. */
  onSubmit?: () => void;
}

/** Frames a card. It sits outside of the scrolling list, so it is always visible. */
export function InteractionFrame(props: InteractionFrameProps) {
  const { icon: Icon, title, count, children, footer, onSubmit } = props;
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
        <div className="flex max-h-[60vh] flex-col gap-3 overflow-y-auto px-4 pt-3.5">
          <header className="flex items-center gap-2.5">
            <Icon size={16} className="text-accent" aria-hidden />
            <h2 className="selectable min-w-0 flex-1 font-semibold wrap-anywhere">{title}</h2>
            {count > 1 && (
              <span className="shrink-0 text-small text-muted">
                {t('interaction.more', { count: count - 1 })}
              </span>
            )}
          </header>
          {children}
        </div>
        {/* The buttons ignore clicks at first, so that a double click cannot answer the next card unread. */}
        <footer className="flex animate-settle flex-wrap items-center justify-end gap-2 px-4 pt-3 pb-4 max-sm:[&_kbd]:hidden">
          {footer}
        </footer>
      </form>
    </section>
  );
}
