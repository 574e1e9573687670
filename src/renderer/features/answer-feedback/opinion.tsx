import { MessageSquareText, ThumbsDown, ThumbsUp } from 'lucide-react';
import { Popover } from 'radix-ui';
import {
  type ComponentProps,
  type RefObject,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { readFailureCode } from '#renderer/platform/rpc/error-classifiers.ts';
import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import type { AnswerTarget, FeedbackScene } from '#renderer/platform/workbench/feedback-targets.ts';
import { FeedbackStatusAction, SatisfactionFeedbackEntry } from './feedback-buttons.tsx';
import { OpinionForm } from './opinion-form.tsx';
import { DesktopTurnFeedbackController } from './turn-feedback-controller.ts';

/** An answer, or one file or link that it has made. */
type Subject = AnswerTarget & { artifact?: string };

interface OpinionProps {
  subject: Subject;
  scene: FeedbackScene;
  /** Set for a file or link. */
  artifactName?: string;
  /** Otherwise, the opinion loads when somebody points at the row or card, or moves the focus there. */
  loadsAtOnce?: boolean;
}

/** Shows the user's opinion and lets them change it. */
export function Opinion({ subject, scene, artifactName, loadsAtOnce = false }: OpinionProps) {
  const isArtifact = artifactName !== undefined;
  const controller = useController({ subject, scene });
  const { view, saving, isUnavailable } = useSyncExternalStore(
    controller.subscribe,
    controller.getSnapshot,
  );
  const [isOpen, setIsOpen] = useState(false);
  const element = useRef<HTMLSpanElement>(null);
  useLoadWhenNear(element, controller, { isArtifact, loadsAtOnce });
  const openForm = async (): Promise<void> => setIsOpen(await controller.openForm());
  const choose = async (attitude: 'like' | 'dislike'): Promise<void> => {
    const select = (): boolean =>
      controller.selectAttitude(attitude, isArtifact ? 'artifact' : 'turn', (isSaved) => {
        // Only a complaint needs words to be of use.
        const isBad = controller.getSnapshot().view?.attitude === 'dislike';
        if (isSaved && isBad) void openForm();
      });
    // An opinion of a file is not sent again by itself if another one was stored.
    if (isArtifact && !view) await controller.loadState();
    if (select()) return;
    // After a failure, the page does not know what is stored.
    await controller.loadState();
    select();
  };
  if (isUnavailable) return null;
  const hasOpinion = view !== undefined && (view.attitude !== 'none' || view.comment !== '');
  const commentLabel = t(view?.comment ? 'answerFeedback.editComment' : 'answerFeedback.comment');
  const thumbOf = (attitude: 'like' | 'dislike') => ({
    attitude,
    artifactName,
    isPressed: view?.attitude === attitude,
    onClick: () => void choose(attitude),
  });
  return (
    <Popover.Root
      open={isOpen}
      onOpenChange={(next) => {
        if (next) void openForm();
        else setIsOpen(false);
      }}
    >
      <span ref={element} className="flex items-center gap-0.5">
        {scene === 'RESULT' && (
          <>
            <Thumb {...thumbOf('like')} />
            <Thumb {...thumbOf('dislike')} />
          </>
        )}
        <Popover.Anchor className="flex items-center">
          {hasOpinion && (
            <Popover.Trigger asChild>
              {isArtifact ? (
                <IconButton icon={MessageSquareText} label={commentLabel} size="small" />
              ) : (
                <FeedbackStatusAction label={commentLabel} busy={saving} />
              )}
            </Popover.Trigger>
          )}
          {!hasOpinion && scene !== 'RESULT' && (
            <Popover.Trigger asChild>
              <SatisfactionFeedbackEntry label={t('answerFeedback.whatHappened')} />
            </Popover.Trigger>
          )}
        </Popover.Anchor>
      </span>
      <CommentPopover
        controller={controller}
        keptAs={{
          // An opinion of another kind has other reasons.
          name: `opinion:${JSON.stringify([subject, scene, view?.attitude])}`,
          ...('subChatId' in subject && { subChatId: subject.subChatId }),
        }}
        onClose={() => setIsOpen(false)}
      />
    </Popover.Root>
  );
}

function CommentPopover(form: ComponentProps<typeof OpinionForm>) {
  return (
    <Popover.Portal>
      <Popover.Content
        align="start"
        side="top"
        sideOffset={6}
        collisionPadding={8}
        // Esc would otherwise stop the running turn too.
        onEscapeKeyDown={(event) => event.stopPropagation()}
        aria-label={t('answerFeedback.comment')}
        className="z-30 w-80 animate-rise rounded-card bg-raised p-4 shadow-floating outline-none"
      >
        <OpinionForm {...form} />
      </Popover.Content>
    </Popover.Portal>
  );
}

interface ThumbProps {
  attitude: 'like' | 'dislike';
  artifactName: string | undefined;
  isPressed: boolean;
  onClick: () => void;
}

function Thumb({ attitude, artifactName, isPressed, onClick }: ThumbProps) {
  return (
    <IconButton
      icon={attitude === 'like' ? ThumbsUp : ThumbsDown}
      label={
        artifactName !== undefined
          ? t(`answerFeedback.artifact.${attitude}`, { name: artifactName })
          : t(`answerFeedback.${attitude}`)
      }
      size="small"
      aria-pressed={isPressed}
      className="aria-pressed:[&_svg]:fill-current"
      onClick={onClick}
    />
  );
}

/** Loads the opinion when somebody points at the row or card around it, or moves the focus there. */
function useLoadWhenNear(
  element: RefObject<HTMLElement | null>,
  controller: DesktopTurnFeedbackController,
  { isArtifact, loadsAtOnce }: { isArtifact: boolean; loadsAtOnce: boolean },
): void {
  const load = useEffectEvent(() => void controller.loadState({ isQuiet: true }));
  useEffect(() => {
    const place = element.current?.closest(isArtifact ? 'li' : '[data-row]');
    // The user may have pointed at it before the buttons were there.
    if (loadsAtOnce || place?.matches(':hover, :focus-within')) load();
    const options = { once: true };
    place?.addEventListener('pointerenter', load, options);
    place?.addEventListener('focusin', load, options);
    return () => {
      place?.removeEventListener('pointerenter', load);
      place?.removeEventListener('focusin', load);
    };
  }, [element, loadsAtOnce, isArtifact, controller]);
}

function useController({ subject, scene }: Pick<OpinionProps, 'subject' | 'scene'>) {
  const { rpc } = usePageSession();
  const key = JSON.stringify([subject, scene]);
  const [opened, setOpened] = useState(() => ({ key, controller: open(rpc, subject, scene) }));
  if (opened.key !== key) setOpened({ key, controller: open(rpc, subject, scene) });
  const { controller } = opened;
  // The page is hidden, and its effects end, while the user signs in again.
  useEffect(() => controller.activate(), [controller]);
  return controller;
}

function open(rpc: RpcApi, subject: Subject, scene: FeedbackScene) {
  const { answerFeedback, auth } = rpc;
  return new DesktopTurnFeedbackController({
    scene,
    adapter: {
      read: (signal) => answerFeedback.read.query(subject, { signal }),
      readForm: (signal) => answerFeedback.form.query(subject, { signal }),
      write: (patch, action, signal) =>
        answerFeedback.write.mutate({ ...subject, patch, action }, { signal }),
    },
    createRequestId: () => crypto.randomUUID(),
    track: (event) => void auth.trackFeedbackEvent.mutate(event).catch(() => {}),
    reportFailure: showErrorToast,
    isRefusal: (error) => readFailureCode(error) === 'ANSWER_FEEDBACK_UNAVAILABLE',
  });
}
