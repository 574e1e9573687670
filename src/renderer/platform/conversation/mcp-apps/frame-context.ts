import type { HostContext } from '#renderer/platform/embedded-apps/host-context/host-context.ts';

export type DisplayMode = 'inline' | 'fullscreen';

interface FrameEnvironment {
  theme: 'light' | 'dark';
  locale: string;
  displayMode: DisplayMode;
  frame: Pick<HTMLElement, 'clientWidth' | 'clientHeight'>;
}

/** Describes the window to a view. */
export function buildFrameContext({
  theme,
  locale,
  displayMode,
  frame,
}: FrameEnvironment): HostContext {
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
