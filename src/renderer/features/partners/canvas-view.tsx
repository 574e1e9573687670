import { useMutation } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import { Palette, RotateCw } from 'lucide-react';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { useFeatureFlag } from '#renderer/platform/configuration/feature-flags.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { Picture } from '#renderer/platform/design/picture.tsx';
import { EmptyState } from '#renderer/platform/design/states.tsx';
import { GuestView } from '#renderer/platform/guests/guest-view.tsx';
import { usePageServices, usePageSession } from '#renderer/platform/identity/page-context.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { createPageLogger } from '#renderer/platform/logging/page-logger.ts';
import { resolvedThemeAtom } from '#renderer/platform/theme/theme.ts';
import { MainHeader } from '#renderer/platform/workbench/main-header.tsx';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CanvasSnapshot } from '#shared/partners/canvas.ts';
import { partnerCanvasFlag } from '#shared/partners/materials.ts';
import { PartnerWorkspaceSession } from './workspace-session.ts';

const log = createPageLogger('PartnerCanvas');

/** The guest outlives the view, so that the user finds their work when they come back. */
interface OpenGuest {
  readonly session: PartnerWorkspaceSession;
  readonly id: string;
  readonly slot: string;
  epoch: number;
  snapshot?: CanvasSnapshot;
}

let openGuest: OpenGuest | undefined;
const nowhere = { x: 0, y: 0, width: 0, height: 0 };

/** Shows the partner's canvas, unless it has been switched off meanwhile. */
export default function CanvasView() {
  const isEnabled = useFeatureFlag(partnerCanvasFlag);
  useEffect(() => {
    if (isEnabled) return;
    try {
      mainNavigation.leave({ type: 'flicko-view' });
    } catch (error) {
      log.warn('Failed to leave disabled Flicko workspace', { error: errorMessage(error) });
    }
  }, [isEnabled]);
  return (
    <>
      <MainHeader title={t('partners.canvas')} />
      {isEnabled && <Workspace />}
    </>
  );
}

function Workspace() {
  const session = usePageSession();
  const { openRpc } = usePageServices();
  const theme = useAtomValue(resolvedThemeAtom);
  const locale = useAtomValue(languageAtom);
  const placeholder = useRef<HTMLDivElement>(null);
  const [state, setState] = useState<'loading' | 'ready' | 'failed' | 'released'>('loading');
  const [isDrawn, setIsDrawn] = useState(false);

  const opening = useMutation({
    // The view itself says so.
    meta: { showsFailure: true },
    async mutationFn(): Promise<OpenGuest> {
      if (openGuest?.session.isCurrent) return openGuest;
      const client = new PartnerWorkspaceSession(session, (released) =>
        openRpc.flicko.releaseGuest.mutate(released),
      );
      const opened = await client.prepare({ theme, locale });
      if (openGuest?.session.isCurrent) {
        // The user has left the view and come back meanwhile, so there are two.
        client.release(opened.id).catch(() => undefined);
        return openGuest;
      }
      openGuest = { session: client, ...opened, epoch: 0 };
      // The main process closes a guest that is never placed, and the user may have left already.
      await client.present(opened.id, { bounds: nowhere, visible: false });
      return openGuest;
    },
    onError: (error) => log.warn('Failed to open the canvas', { error: errorMessage(error) }),
  });
  const guest = opening.data;
  const begin = useEffectEvent(() => opening.mutate());
  useEffect(() => begin(), [session]);

  useEffect(() => {
    if (!guest) return undefined;
    const { session: client, id } = guest;
    return client.subscribe(id, (event) => {
      if (event.type === 'visibility') setIsDrawn(event.isVisible);
      else setState(event.type);
      if (event.type !== 'released') return;
      if (openGuest === guest) openGuest = undefined;
    });
  }, [guest]);
  useEffect(() => {
    // The guest may just have ended.
    if (guest) guest.session.configure(guest.id, { theme, locale }).catch(() => undefined);
  }, [guest, theme, locale]);
  useReportedPlacement(placeholder, guest);

  const retry = (): void => {
    const ended = openGuest;
    openGuest = undefined;
    setState('loading');
    // What is left of it ends with the window in any case.
    if (ended) ended.session.release(ended.id).catch(() => undefined);
    opening.mutate();
  };
  const hasEnded = opening.isError || state === 'failed' || state === 'released';
  return (
    <div ref={placeholder} className="relative min-h-0 flex-1">
      {guest && !hasEnded && (
        <GuestView slot={guest.slot} label={t('partners.canvas')} isHidden={!isDrawn} />
      )}
      {guest && !isDrawn && !hasEnded && <StillPicture snapshot={guest.snapshot} />}
      {hasEnded && (
        <EmptyState
          icon={Palette}
          title={t('partners.unavailable')}
          text={t('partners.unavailable.text')}
        >
          <Button icon={RotateCw} onClick={retry}>
            {t('common.retry')}
          </Button>
        </EmptyState>
      )}
    </div>
  );
}

/** Stands in for the guest until it is drawn again. */
function StillPicture({ snapshot }: { snapshot: CanvasSnapshot | undefined }) {
  return snapshot?.layers.map(({ id, src }) => (
    <Picture key={id} src={src} alt="" className="absolute inset-0 size-full object-cover" />
  ));
}

/** Tells the main process where the guest is, and freezes it while the user looks at another view. */
function useReportedPlacement(
  placeholder: { readonly current: HTMLElement | null },
  guest: OpenGuest | undefined,
): void {
  useEffect(() => {
    const element = placeholder.current;
    if (!element || !guest) return undefined;
    const { session, id } = guest;
    const ignore = (): undefined => undefined;
    const report = (isVisible: boolean): Promise<unknown> => {
      const { left, top, width, height } = element.getBoundingClientRect();
      return session.present(id, {
        bounds: { x: Math.max(0, left), y: Math.max(0, top), width, height },
        visible: isVisible && width > 0 && height > 0,
      });
    };
    const follow = (): void => void report(true).catch(ignore);
    const resizes = new ResizeObserver(follow);
    resizes.observe(element);
    window.addEventListener('resize', follow);
    window.addEventListener('scroll', follow, true);
    restore(guest).catch(ignore);
    follow();
    return () => {
      resizes.disconnect();
      window.removeEventListener('resize', follow);
      window.removeEventListener('scroll', follow, true);
      if (session.isCurrent) freeze(guest).catch(ignore);
    };
  }, [placeholder, guest]);
}

/** Shows the guest again. A picture that is just being taken is out of date from now on. */
async function restore(guest: OpenGuest): Promise<void> {
  guest.epoch += 1;
  await guest.session.restore(guest.id, guest.epoch);
}

async function freeze(guest: OpenGuest): Promise<void> {
  const { session, id } = guest;
  guest.epoch += 1;
  const { epoch } = guest;
  const snapshot = await session.capture(id, epoch);
  // The user may have come back meanwhile.
  if (!snapshot || guest.epoch !== epoch) return;
  if (await session.freeze(id, snapshot)) guest.snapshot = snapshot;
}
