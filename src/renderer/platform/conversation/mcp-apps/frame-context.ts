import type { HostContext } from '#renderer/platform/embedded-apps/host-context/host-context.ts';

export type DisplayMode = 'inline' | 'fullscreen';

/** What a view has to fit in with. */
export interface FrameEnvironment {
  theme: 'light' | 'dark';
  locale: string;
  displayMode: DisplayMode;
}

/** Describes the window to a view. */
export function buildFrameContext({
  theme,
  locale,
  displayMode,
  frame,
}: FrameEnvironment & {
  frame: Pick<HTMLElement, 'clientWidth' | 'clientHeight'>;
}): HostContext {
  const { timeZone } = Intl.DateTimeFormat().resolvedOptions();
  return {
    theme,
    displayMode,
    availableDisplayModes: ['inline', 'fullscreen'],
    platform: 'desktop',
    locale,
    ...(timeZone && { timeZone }),
    hostExtensions: { dovriHost: { version: 1, loggingEnabled: false } },
    containerDimensions: {
      maxWidth: frame.clientWidth || window.innerWidth,
      maxHeight: frame.clientHeight || window.innerHeight,
    },
  };
}
