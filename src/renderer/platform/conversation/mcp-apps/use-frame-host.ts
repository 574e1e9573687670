import { useAtomValue } from 'jotai';
import {
  type RefObject,
  useCallback,
  useEffect,
  useEffectEvent,
  useReducer,
  useRef,
  useState,
} from 'react';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { resolvedThemeAtom } from '#renderer/platform/theme/theme.ts';
import type { McpAppFrame } from '#shared/embedded-apps/mcp-app-frames.ts';
import { FrameConnection } from './frame-connection.ts';
import { buildFrameContext, type DisplayMode } from './frame-context.ts';
import {
  initialMcpAppFrameState,
  type McpAppFrameState,
  reduceMcpAppFrameState,
} from './frame-state.ts';
import { useMcpAppReadySignal } from './use-ready-signal.ts';

const readyDeadlineMs = 30_000;
const initialHeight = 240;
const maxHeight = 720;

/** Where a view stands, and what it may do there. */
interface FramePlace {
  subChatId: string;
  /** Adds a text to the message box of the conversation. */
  suggestText: (text: string) => void;
  /** Whether the conversation asks the user something, which an enlarged view would cover. */
  isUserAsked?: boolean;
}

interface FrameHost {
  state: McpAppFrameState;
  height: number;
  displayMode: DisplayMode;
  setDisplayMode: (mode: DisplayMode) => void;
  connection: RefObject<FrameConnection | null>;
}

/** Runs a view in the frame until the component is unmounted or another view takes its place. */
export function useMcpAppFrameHost(
  frameRef: RefObject<HTMLIFrameElement | null>,
  frame: McpAppFrame,
  { subChatId, isUserAsked = false, ...place }: FramePlace,
): FrameHost {
  const rpc = useRpc();
  const theme = useAtomValue(resolvedThemeAtom);
  const locale = useAtomValue(languageAtom);
  const [state, dispatch] = useReducer(reduceMcpAppFrameState, initialMcpAppFrameState);
  const [height, setHeight] = useState(initialHeight);
  const [wantedMode, setDisplayMode] = useState<DisplayMode>('inline');
  const displayMode = isUserAsked ? 'inline' : wantedMode;
  const connection = useRef<FrameConnection>(null);

  const readContext = useEffectEvent((iframe: HTMLIFrameElement) =>
    buildFrameContext({ theme, locale, displayMode, frame: iframe }),
  );
  const suggestText = useEffectEvent(place.suggestText);
  const markReady = useCallback(() => dispatch({ type: 'bridge-ready' }), []);
  // A document without a bridge is shown too: it has nothing to say, but much to show.
  useMcpAppReadySignal(frameRef, markReady, true, frame.routeId);

  useEffect(() => {
    const iframe = frameRef.current;
    if (!iframe) return undefined;
    dispatch({ type: 'reset' });
    const opened = new FrameConnection({
      iframe,
      frame,
      subChatId,
      rpc,
      hostContext: readContext(iframe),
      onReady: markReady,
      onFailed: () => dispatch({ type: 'unavailable', message: t('chat.mcpApp.timeout') }),
      onLost: () => dispatch({ type: 'unavailable', message: t('chat.mcpApp.stopped') }),
      onResize: (wanted) => setHeight(Math.min(maxHeight, Math.max(1, wanted))),
      suggestText: (text) => suggestText(text),
      setDisplayMode: (mode) => {
        setDisplayMode(mode);
        return mode;
      },
    });
    connection.current = opened;
    const load = (): void => dispatch({ type: 'iframe-loaded', requiresBridge: true });
    iframe.addEventListener('load', load);
    const timer = setTimeout(
      () => dispatch({ type: 'ready-timeout', message: t('chat.mcpApp.timeout') }),
      readyDeadlineMs,
    );
    const resized = new ResizeObserver(() => opened.setHostContext(readContext(iframe)));
    resized.observe(iframe);
    return () => {
      clearTimeout(timer);
      resized.disconnect();
      iframe.removeEventListener('load', load);
      connection.current = null;
      void opened.release();
    };
  }, [frameRef, frame, subChatId, rpc, markReady]);

  useEffect(() => {
    if (frameRef.current) connection.current?.setHostContext(readContext(frameRef.current));
  }, [frameRef, theme, locale, displayMode]);

  return { state, height, displayMode, setDisplayMode, connection };
}
