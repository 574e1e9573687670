import { useAtomValue } from 'jotai';
import {
  type RefObject,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { ViewFrames } from '#renderer/platform/embedded-apps/view-frames.ts';
import { usePageServices, usePageSession } from '#renderer/platform/identity/page-context.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { resolvedThemeAtom } from '#renderer/platform/theme/theme.ts';
import type { McpAppFrame } from '#shared/embedded-apps/mcp-app-frames.ts';
import type { DisplayMode } from './frame-context.ts';
import { initialViewState, McpAppView, type McpAppViewState } from './mcp-app-view.ts';

/** The views of connectors and packages in this window. */
const views = new ViewFrames<McpAppView>();

/** Where a view stands, and what it may do there. */
export interface ViewPlace {
  /** Identifies the view in this window. Another place shows another view. */
  place: string;
  subChatId: string;
  /** Opens the view in the main process. Returns null if there is none. */
  open: () => Promise<McpAppFrame | null>;
  title?: string;
  /** Adds a text to the message box of the conversation. */
  suggestText: (text: string) => void;
  /** Whether the conversation asks the user something, which an enlarged view would cover. */
  isUserAsked?: boolean;
  /** Returns whether the user has closed the view, rather than gone elsewhere. */
  isClosed?: () => boolean;
}

interface FrameHost {
  /** The element that shows the view. */
  slot: RefObject<HTMLDivElement | null>;
  view: McpAppView | undefined;
  state: McpAppViewState;
  displayMode: DisplayMode;
  /** Opens the view again, with a new document. */
  retry: () => void;
}

/** Shows a view in the element `slot`. One in which the user has worked stays as it is until they return. */
export function useMcpAppFrameHost({
  place,
  subChatId,
  title,
  isUserAsked = false,
  ...surroundings
}: ViewPlace): FrameHost {
  const slot = useRef<HTMLDivElement>(null);
  const { identity } = usePageServices();
  const session = usePageSession();
  const theme = useAtomValue(resolvedThemeAtom);
  const locale = useAtomValue(languageAtom);
  const [view, setView] = useState<McpAppView>();
  const [state, setState] = useState(initialViewState);
  const [attempt, setAttempt] = useState(0);
  const displayMode = isUserAsked ? 'inline' : state.displayMode;

  const retry = (): void => {
    views.close(place);
    setAttempt(attempt + 1);
  };
  const suggestText = useEffectEvent(surroundings.suggestText);
  const isClosed = useEffectEvent(() => surroundings.isClosed?.() === true);
  const replace = useEffectEvent(retry);
  const create = useEffectEvent((): McpAppView => {
    const { open } = surroundings;
    const environment = { theme, locale, displayMode } as const;
    return new McpAppView({ subChatId, rpc: session.rpc, environment, open });
  });

  useLayoutEffect(() => {
    views.follow(identity, session);
    const kept = views.get(place);
    const shown = views.show(place, slot.current!, create);
    const follow = (): void => {
      const next = shown.getState();
      const isOpening = next.opened === undefined && next.failure === undefined;
      // While a view is opened again, its place stays as it was.
      setState((before) => (isOpening ? { ...next, opened: before.opened } : next));
    };
    const stop = shown.onChanged(follow);
    follow();
    setView(shown);
    shown.suggestText = (text) => suggestText(text);
    shown.setVisible(true);
    let isMounted = true;
    if (kept) void kept.isCurrent().then((isCurrent) => !isCurrent && isMounted && replace());
    return () => {
      isMounted = false;
      stop();
      if (shown.isWorthKeeping && !isClosed()) views.park(place);
      else views.close(place);
    };
  }, [place, attempt, identity, session]);

  useEffect(
    () => view?.setEnvironment({ theme, locale, displayMode }),
    [view, theme, locale, displayMode],
  );
  const tool = state.opened?.tool;
  const frameTitle = title ?? tool?.title ?? tool?.name;
  useLayoutEffect(() => view?.setTitle(frameTitle), [view, frameTitle]);

  return { slot, view, state, displayMode, retry };
}
