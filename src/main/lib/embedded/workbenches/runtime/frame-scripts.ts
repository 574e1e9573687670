import type { EmbeddedFrame } from '#platform/shell/api.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

interface Deps {
  /** The origins that both the package and the market name. */
  readonly origins: readonly string[];
  /** Returns the frames in all windows. */
  readonly listFrames: () => readonly EmbeddedFrame[];
  /** Returns whether a document is one of the package's own pages. */
  readonly isOwnView: (address: string) => boolean;
  readonly log: CategoryLogger;
}

/** Runs a package's script in the sites that its own pages show. Returns the value of the last frame in which it ran. */
export async function executeInIframeByOrigin(
  origin: string,
  code: string,
  deps: Deps,
): Promise<unknown> {
  const wanted = URL.parse(origin)?.origin;
  if (!wanted || wanted === 'null') throw new Error(`Invalid origin: ${origin}`);
  if (!deps.origins.includes(wanted)) {
    const hint = 'Call bootstrap.registerIframeOrigin() first.';
    throw new Error(`Origin not registered for iframe embedding: ${origin}. ${hint}`);
  }
  const frames = listSiteFrames(deps).filter(({ url }) => URL.parse(url)?.origin === wanted);
  if (frames.length === 0) {
    const reason = 'The panel may not be open, or the page has not finished loading.';
    throw new Error(`FRAME_NOT_FOUND: no live frame found for origin ${origin}. ${reason}`);
  }
  const values: unknown[] = [];
  let failure: unknown;
  for (const frame of frames) {
    try {
      values.push(await frame.evaluate(code));
    } catch (error) {
      failure = error;
    }
  }
  const fields = { origin, frameCount: frames.length, successCount: values.length };
  if (values.length === 0) {
    const error = errorMessage(failure);
    deps.log.warn('executeInIframeByOrigin failed on all frames', { ...fields, error });
    throw failure;
  }
  deps.log.debug('executeInIframeByOrigin succeeded', fields);
  return values.at(-1);
}

/** Returns the origins of the sites that the package's pages show now. */
export function listInjectableOrigins(deps: Deps): string[] {
  const shown = listSiteFrames(deps).map(({ url }) => URL.parse(url)?.origin);
  return deps.origins.filter((origin) => shown.includes(origin));
}

/** Frames in the pages of other packages may show the same site, signed in for somebody else's purpose. */
function listSiteFrames({ listFrames, isOwnView }: Deps): EmbeddedFrame[] {
  const isBelowOwnView = ({ parent }: EmbeddedFrame): boolean =>
    parent !== null && (isOwnView(parent.url) || isBelowOwnView(parent));
  return listFrames().filter((frame) => !frame.isGone && isBelowOwnView(frame));
}
