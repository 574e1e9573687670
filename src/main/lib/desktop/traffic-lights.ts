const DEFAULT_HEADER_HEIGHT = 48;
const COMPACT_HEADER_HEIGHT = 36;
const TRAFFIC_LIGHT_BUTTON_HEIGHT = 14;
const DEFAULT_TRAFFIC_LIGHT_X = 16;
const COMPACT_TRAFFIC_LIGHT_X = 12;

/** A macOS window whose page draws the title bar. */
interface FramelessWindow {
  readonly isClosed: boolean;
  readonly isCompact?: boolean;
  /** The height that the page has reported, in CSS pixels. */
  readonly headerHeight?: number;
  readonly zoomFactor: number;
  setButtonPosition(position: { x: number; y: number }): void;
}

/** Centres the close, minimise and zoom buttons vertically in the page's header at any zoom. */
export function syncMacTrafficLightPosition(
  window: FramelessWindow,
  platform: string = process.platform,
): void {
  if (platform !== 'darwin' || window.isClosed) return;
  const { isCompact, zoomFactor } = window;
  const header = window.headerHeight ?? (isCompact ? COMPACT_HEADER_HEIGHT : DEFAULT_HEADER_HEIGHT);
  window.setButtonPosition({
    x: isCompact ? COMPACT_TRAFFIC_LIGHT_X : DEFAULT_TRAFFIC_LIGHT_X,
    y: Math.max(0, Math.round((header * zoomFactor - TRAFFIC_LIGHT_BUTTON_HEIGHT) / 2)),
  });
}
