import { MessageSquareText, Pencil } from 'lucide-react';
import type { ComponentProps } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { classNames } from '#renderer/platform/design/class-names.ts';

interface EntryProps extends Pick<ComponentProps<'button'>, 'onClick' | 'className' | 'ref'> {
  label: string;
}

/** Opens the form below an answer on which there is no opinion yet. */
export function SatisfactionFeedbackEntry({ label, className, ...button }: EntryProps) {
  return (
    <>
      <Button kind="quiet" size="small" icon={Pencil} className={className} {...button}>
        {label}
      </Button>
      <span className="mx-1 h-3.5 w-px bg-line-strong" aria-hidden />
    </>
  );
}

interface StatusActionProps extends Pick<ComponentProps<'button'>, 'onClick' | 'ref'> {
  label: string;
  /** Makes the button large enough for a finger. */
  mobile?: boolean;
  busy?: boolean;
}

/** Opens the form for an opinion that is stored already. */
export function FeedbackStatusAction(props: StatusActionProps) {
  const { label, mobile = false, busy = false, ...button } = props;
  return (
    <Button
      kind="quiet"
      size={mobile ? 'normal' : 'small'}
      icon={MessageSquareText}
      disabled={busy}
      className={classNames(mobile && 'min-h-10')}
      data-feedback-status-action
      {...button}
    >
      {label}
    </Button>
  );
}
