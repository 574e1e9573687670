import { hashKey } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useState } from 'react';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import type { McpAppFrame } from '#shared/embedded-apps/mcp-app-frames.ts';

export interface OpenedFrame {
  /** Undefined until the main process has answered, and null if there is no such view. */
  frame: McpAppFrame | null | undefined;
  /** Why the view could not be opened. */
  failure: unknown;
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
  const [failure, setFailure] = useState<unknown>();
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
        if (!isCurrent) {
          release();
          return;
        }
        setFrame(opened);
        setFailure(undefined);
      },
      (error: unknown) => isCurrent && setFailure(error),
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
    failure,
    retry: () => {
      setFrame(undefined);
      setFailure(undefined);
      setAttempt(attempt + 1);
    },
  };
}
