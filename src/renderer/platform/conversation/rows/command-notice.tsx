import { ChevronRight, SquareTerminal } from 'lucide-react';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { readCompletionMessage } from '#shared/chat-session/shell-notice.ts';
import type { ShownMessage } from '../conversation/shown-message.ts';
import { useExpanded } from '../conversation/use-expanded.ts';
import { asText } from '../steps/as-text.ts';
import { TextBox } from '../steps/step-details.tsx';

/** Shows that a background command has ended, as a line that expands to the end of its output. */
export function CommandNotice({ message }: { message: ShownMessage }) {
  const [isOpen, setIsOpen] = useExpanded(`notice:${message.id}`);
  const { name, status, output } = readCompletionMessage(asText(message.parts));
  const hasFailed = status !== 'completed';
  return (
    <div className="mt-4 mb-2 flex flex-col gap-2 rounded-card border border-line px-3 py-2">
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
        className="flex min-h-6 items-center gap-2 text-left"
      >
        <SquareTerminal size={16} aria-hidden className="shrink-0 text-muted" />
        <span className={classNames('shrink-0', hasFailed && 'text-danger')}>
          {t(hasFailed ? 'agentTools.commandFailed' : 'agentTools.commandFinished')}
        </span>
        <span className="flex-1 truncate text-muted">{name}</span>
        <ChevronRight
          size={14}
          aria-hidden
          className={classNames('shrink-0 transition', isOpen && 'rotate-90')}
        />
      </button>
      {isOpen && <TextBox text={output} />}
    </div>
  );
}
