import type { EmbeddedFrame, Page } from '#platform/shell/api.ts';
import type { Dispose } from '#shared/async/disposable.ts';

/** A view that shows sites in frames, to which the user is to be signed in. */
export interface SignedInView {
  readonly page: Page;
  readonly documentId: string;
  readonly appId: string;
  readonly viewInstanceId: string;
  readonly origins: readonly string[];
  /** Tests whether a frame of the page shows the view. */
  readonly isFrame: (frame: EmbeddedFrame) => boolean;
  /** Aborts when the view closes. */
  readonly signal: AbortSignal;
}

type SignIn = (view: SignedInView) => Promise<void>;

let signIn: SignIn | undefined;

/** Called by the sign-on of embedded sites. Until then, the frames of views stay signed out. */
export function provideViewSignOn(next: SignIn): Dispose {
  signIn = next;
  return () => {
    if (signIn === next) signIn = undefined;
  };
}

/** Resolves when the view can load its frames. */
export async function signInViewFrames(view: SignedInView): Promise<void> {
  if (view.origins.length > 0) await signIn?.(view);
}
