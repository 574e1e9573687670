import { X } from 'lucide-react';
import {
  type ComponentProps,
  useCallback,
  useEffect,
  useEffectEvent,
  useId,
  useRef,
  useState,
} from 'react';
import type { GuestViewState } from '#shared/guest-view.ts';
import { classNames } from '../design/class-names.ts';
import { IconButton } from '../design/icon-button.tsx';
import { MenuAt } from '../design/menu.tsx';
import { withLabel } from '../locale/format.ts';
import { t } from '../locale/t.ts';
import { GuestConnection, type SendAction } from './guest-connection.ts';
import { listGuestActions } from './guest-menu.ts';
import { GuestProblem } from './guest-problem.tsx';
import { GuestQuestionCard } from './guest-question.tsx';
import { useGuestInput } from './use-guest-input.ts';
import { GUEST_CRASHED_EVENT } from './use-webview-crash-recovery.ts';

interface GuestViewProps {
  /** The slot for which the main process opens the guest. */
  slot: string;
  /** Names the view for screen readers. */
  label: string;
  /** Pauses the site, also while the view itself stays mounted. */
  isHidden?: boolean;
  /** Replaces the reload of a crashed or failed site. */
  onRetry?: () => void;
  /** Called when the main process has closed the guest. */
  onClosed?: () => void;
  className?: string;
}

/**
 * Shows a third-party site that the main process has opened, and passes the user's input to it. Its element dispatches
 * `GUEST_CRASHED_EVENT` when the site has crashed.
 */
export function GuestView({
  slot,
  label,
  isHidden = false,
  onRetry,
  onClosed,
  className,
}: GuestViewProps) {
  const frame = useRef<HTMLDivElement>(null);
  const canvas = useRef<HTMLCanvasElement>(null);
  const field = useRef<HTMLTextAreaElement>(null);
  const exit = useRef<HTMLSpanElement>(null);
  const send = useRef<SendAction>(undefined);
  const [state, setState] = useState<GuestViewState | null>(null);
  const [cursor, setCursor] = useState('default');
  const [caret, setCaret] = useState({ x: 0, y: 0, height: 0 });
  const [menu, setMenu] = useState<Pick<ComponentProps<typeof MenuAt>, 'place' | 'entries'>>();
  const hintId = useId();
  const leave = useCallback(() => exit.current?.focus(), []);

  useGuestInput({ canvas, field, send, onLeave: leave });

  const hadGuest = useRef(false);
  const reportClosed = useEffectEvent(() => onClosed?.());
  useEffect(() => {
    if (hadGuest.current && !state) reportClosed();
    hadGuest.current = state !== null;
  }, [state]);

  const isCrashed = state?.isCrashed ?? false;
  useEffect(() => {
    if (isCrashed) frame.current?.dispatchEvent(new Event(GUEST_CRASHED_EVENT, { bubbles: true }));
  }, [isCrashed]);

  useEffect(() => {
    if (isHidden) return undefined;
    const connection = new GuestConnection({
      canvas: canvas.current!,
      onState: setState,
      onCursor: setCursor,
      onCaret: setCaret,
    });
    send.current = connection.send;
    const element = frame.current!;
    const follow = (): void => {
      const { width, height } = element.getBoundingClientRect();
      const isVisible = width >= 1 && height >= 1 && document.visibilityState === 'visible';
      if (!isVisible) connection.send({ type: 'hide' });
      else connection.send({ type: 'show', slot, width, height, scale: devicePixelRatio });
    };
    const resizes = new ResizeObserver(follow);
    resizes.observe(element);
    // The window may also have moved to a screen with another scale.
    window.addEventListener('resize', follow);
    document.addEventListener('visibilitychange', follow);
    return () => {
      send.current = undefined;
      resizes.disconnect();
      window.removeEventListener('resize', follow);
      document.removeEventListener('visibilitychange', follow);
      connection.close();
    };
  }, [slot, isHidden]);

  const focus = (): void => field.current?.focus({ preventScroll: true });
  return (
    <div className={classNames('flex size-full flex-col overflow-hidden', className)}>
      {state?.isPopup && (
        <PopupBar
          address={state.address}
          onClose={() => send.current?.({ type: 'command', command: 'close' })}
        />
      )}
      <div ref={frame} data-guest-slot={slot} className="relative min-h-0 flex-1 overflow-hidden">
        <canvas
          ref={canvas}
          aria-hidden
          data-embedded-page
          className="block size-full touch-none object-cover object-left-top"
          style={{ cursor }}
          onContextMenu={(event) => {
            event.preventDefault();
            event.stopPropagation();
            const act = send.current;
            if (!act || !state) return;
            const place = { x: event.clientX, y: event.clientY };
            setMenu({ place, entries: listGuestActions(state, act) });
          }}
        />
        <textarea
          ref={field}
          aria-label={state?.title ? withLabel(label, state.title) : label}
          aria-describedby={hintId}
          autoComplete="off"
          spellCheck={false}
          className="pointer-events-none absolute w-px resize-none opacity-0"
          style={{ left: caret.x, top: caret.y, height: Math.min(Math.max(caret.height, 16), 40) }}
        />
        <span id={hintId} hidden>
          {t('guests.leaveHint')}
        </span>
        <span ref={exit} tabIndex={-1} className="sr-only" />
        {state && (
          <GuestProblem
            state={state}
            onReload={onRetry ?? (() => send.current?.({ type: 'command', command: 'reload' }))}
          />
        )}
        {state?.question && (
          <GuestQuestionCard
            key={state.question.id}
            question={state.question}
            onAnswer={(answer) => {
              send.current?.(answer);
              focus();
            }}
          />
        )}
        {menu && (
          <MenuAt
            {...menu}
            onClose={() => {
              setMenu(undefined);
              focus();
            }}
          />
        )}
      </div>
    </div>
  );
}

/** Names the site of a window that covers the page, because users may enter their password there. */
function PopupBar({ address, onClose }: { address: string; onClose: () => void }) {
  return (
    <div className="flex h-10 shrink-0 items-center gap-2 border-b border-line px-3">
      <span className="min-w-0 flex-1 truncate text-muted">{URL.parse(address)?.host}</span>
      <IconButton icon={X} label={t('common.close')} onClick={onClose} />
    </div>
  );
}
