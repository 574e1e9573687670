import { hashKey } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useState } from 'react';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import type { McpAppFrame } from '#shared/embedded-apps/mcp-app-frames.ts';

interface OpenedFrame {
  /** Undefined until the main process has answered, and null if there is no such view. */
  frame: McpAppFrame | null | undefined;
  hasFailed: boolean;
  /** Opens the view again, with a new document. */
  retry: () => void;
}

/** Opens a view for a frame, and releases it with the component. Another key opens another view. */
export function useOpenedFrame(
  open: () => Promise<McpAppFrame | null>,
  key: readonly unknown[],
): OpenedFrame {
  const { embed } = useRpc();
  const [attempt, setAttempt] = useState(0);
  const [frame, setFrame] = useState<McpAppFrame | null>();
  const [hasFailed, setHasFailed] = useState(false);
  const start = useEffectEvent(() => {
    let isCurrent = true;
    let routeId: string | undefined;
    const release = (): void => {
      // After a sign-out the main process has forgotten the route by itself.
      if (routeId) embed.releaseAuthenticatedFrameRoute.mutate({ routeId }).catch(() => undefined);
    };
    open().then(
      (opened) => {
        routeId = opened?.routeId;
        if (isCurrent) setFrame(opened);
        else release();
      },
      () => isCurrent && setHasFailed(true),
    );
    return () => {
      isCurrent = false;
      release();
    };
  });
  const view = hashKey([...key, attempt]);
  useEffect(() => start(), [view]);
  return {
    frame,
    hasFailed,
    retry: () => {
      setFrame(undefined);
      setHasFailed(false);
      setAttempt(attempt + 1);
    },
  };
}
