import { useMutation, useQueryClient } from '@tanstack/react-query';
import { useAtomValue, useStore } from 'jotai';
import { type RefObject, useEffect, useEffectEvent, useRef, useState } from 'react';
import { showApproval } from '#shared/chat-session/show-approval.ts';
import { buildMarketFrameUrl } from '#shared/market-bridge/frame-url.ts';
import { createSkillBridgeInvokeTracker } from '#shared/market-bridge/invoke-tracker.ts';
import { fetchMarketIframeSsoTicket } from '#shared/market-bridge/sso-ticket.ts';
import type { MarketFrame, marketFrameKeys } from '#shared/skills/enterprise-market.ts';
import { quoteWord } from '#shared/mcp/command-line.ts';
import { openConnector } from '../connectors/open-connector.ts';
import { confirm } from '../design/confirm.tsx';
import { showErrorToast } from '../design/toast.tsx';
import { useRpc } from '../identity/page-context.ts';
import { languageAtom } from '../locale/language.ts';
import { t } from '../locale/t.ts';
import { createPageLogger } from '../logging/page-logger.ts';
import { useMarketTracking } from '../market/tracking.ts';
import { updateMarketSkill } from '../market/update-skill.ts';
import { resolvedThemeAtom } from '../theme/theme.ts';
import { commandRegistry, RENDERER_COMMANDS } from '../workbench/commands.ts';
import type { PageBridgeHost } from './bridge-host.ts';
import type { BridgeConstructor } from './bridges.ts';
import type { MarketBridge } from './market-bridge.ts';
import { refreshResources } from './refresh-queries.ts';
import { useFrameThemeSync } from './use-frame-theme-sync.ts';

const log = createPageLogger('MarketFrame');

export interface MarketFrameOptions {
  frame: MarketFrame;
  /** The kind of page, for which the organisation issues a ticket. */
  kind: (typeof marketFrameKeys)[number];
  Bridge: BridgeConstructor;
  /** What the screen adds to the abilities that all hosts have. */
  host?: Partial<PageBridgeHost>;
}

/** The state of a frame that shows a market page. */
export interface MarketFrameState {
  /** Absent while the address is prepared. */
  iframeUrl?: string;
  loading: boolean;
  iframeError: boolean;
  marketAuthFailed: boolean;
  /** A new value replaces the frame. */
  iframeKey: number;
  iframeRef: RefObject<HTMLIFrameElement | null>;
  bridgeRef: RefObject<MarketBridge | null>;
  handleIframeLoad: () => void;
  handleIframeError: () => void;
  handleRetry: () => void;
}

/** Signs in to a market page, and answers its requests for as long as it is shown. */
export function useMarketFrame({
  frame,
  kind,
  Bridge,
  host,
}: MarketFrameOptions): MarketFrameState {
  const { marketplace } = useRpc();
  const theme = useAtomValue(resolvedThemeAtom);
  const language = useAtomValue(languageAtom);
  const [iframeKey, setIframeKey] = useState(0);
  const [isLoaded, setIsLoaded] = useState(false);
  const [iframeError, setIframeError] = useState(false);
  const iframeRef = useRef<HTMLIFrameElement>(null);
  const bridgeRef = useRef<MarketBridge>(null);
  const createHost = useBridgeHost(host);
  const trackEvent = useMarketTracking();

  const prepare = useMutation({
    meta: { showsFailure: true },
    mutationFn: async () => {
      const fetchTicket = () => marketplace.createMarketTicket.mutate({ frame: kind });
      const { data: authCode } = await fetchMarketIframeSsoTicket(fetchTicket, log);
      // An empty ticket means that the page would show its own sign-in, which cannot work here.
      if (!authCode) throw new Error('MARKET_AUTH_UNAVAILABLE');
      return buildMarketFrameUrl({ baseUrl: frame.url, theme, language, authCode });
    },
  });
  const iframeUrl = prepare.data;

  const start = useEffectEvent(() => prepare.mutate());
  useEffect(() => start(), [frame.url, iframeKey]);

  const openBridge = useEffectEvent(
    (frameUrl: string): MarketBridge =>
      new Bridge(
        {
          frameWindow: () => iframeRef.current?.contentWindow ?? null,
          frameUrl,
          allowedOrigins: frame.allowedOrigins,
          onInvoked: createSkillBridgeInvokeTracker(trackEvent),
          log,
        },
        createHost(),
      ),
  );
  useEffect(() => {
    if (!iframeUrl) return undefined;
    const bridge = openBridge(iframeUrl);
    bridgeRef.current = bridge;
    return () => {
      bridge.dispose();
      bridgeRef.current = null;
    };
  }, [iframeUrl, iframeKey]);
  useFrameThemeSync(bridgeRef);

  return {
    iframeUrl,
    loading: !isLoaded,
    iframeError,
    marketAuthFailed: prepare.isError,
    iframeKey,
    iframeRef,
    bridgeRef,
    handleIframeLoad: () => setIsLoaded(true),
    handleIframeError: () => setIframeError(true),
    handleRetry: () => {
      setIsLoaded(false);
      setIframeError(false);
      prepare.reset();
      setIframeKey((key) => key + 1);
    },
  };
}

/** Returns a function that builds what the page's methods need. They read the current language at each request. */
function useBridgeHost(extras: Partial<PageBridgeHost> | undefined): () => PageBridgeHost {
  const rpc = useRpc();
  const queryClient = useQueryClient();
  const track = useMarketTracking();
  const store = useStore();
  return () => ({
    rpc,
    queryClient,
    log,
    track,
    language: () => store.get(languageAtom),
    localizeSkillError: (id, values = { name: '' }) => t(`market.skillError.${id}`, values),
    openNewTask: (text) => {
      commandRegistry.execute(RENDERER_COMMANDS.TASK_NEW, text).catch(showErrorToast);
    },
    openConnector,
    refresh: (kind) => refreshResources(queryClient, rpc, kind),
    updateMarketSkill: (folderName) => updateMarketSkill(rpc.skills, folderName),
    confirmProgram: ({ serverName, words }) =>
      confirm({
        title: t('market.confirmProgram.title', { name: serverName }),
        text: t('market.confirmProgram.text', {
          command: showApproval({ title: '', subject: words.map(quoteWord).join(' ') }, t).subject,
        }),
        action: t('market.confirmProgram.action'),
        isDangerous: true,
        isUnexpected: true,
      }),
    ...extras,
  });
}
