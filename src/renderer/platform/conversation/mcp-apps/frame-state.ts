/** Whether a view can be shown. */
export type McpAppFrameState =
  | { readonly status: 'loading' }
  | { readonly status: 'ready' }
  | { readonly status: 'unavailable'; readonly message: string };

export type McpAppFrameAction =
  | { type: 'reset' }
  | { type: 'iframe-loaded'; requiresBridge: boolean }
  | { type: 'bridge-ready' }
  | { type: 'ready-timeout'; message: string }
  | { type: 'unavailable'; message: string };

export const initialMcpAppFrameState: McpAppFrameState = Object.freeze({ status: 'loading' });

/** A view that has become unavailable stays so until a new document is loaded. */
export function reduceMcpAppFrameState(
  state: McpAppFrameState,
  action: McpAppFrameAction,
): McpAppFrameState {
  if (action.type === 'reset') return initialMcpAppFrameState;
  if (action.type === 'unavailable') return { status: 'unavailable', message: action.message };
  if (state.status !== 'loading') return state;
  switch (action.type) {
    case 'iframe-loaded':
      return action.requiresBridge ? initialMcpAppFrameState : { status: 'ready' };
    case 'bridge-ready':
      return { status: 'ready' };
    case 'ready-timeout':
      return { status: 'unavailable', message: action.message };
  }
}
