import { clamp } from '../screen-areas.ts';
import { clampBounds, type DisplayService, resizeFromCorner } from './surface-bounds.ts';
import {
  placeWindow,
  readMove,
  readSize,
  type SavedPosition,
  type SurfaceRecord,
} from './surface-records.ts';

export interface FileDragState {
  supported: boolean;
  active: boolean;
  sessionId: number;
}

interface Deps {
  displays: DisplayService;
  /** Returns whether files are being dragged somewhere on the desktop. */
  readFileDrag?: () => FileDragState;
  savePosition: (record: SurfaceRecord, position: SavedPosition) => void;
}

/** Sizes a surface to its content, and moves it with the pointer. */
export class SurfacePlacement {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** The bottom right corner stays where it is. */
  async setContentSize(record: SurfaceRecord, request: unknown): Promise<void> {
    if (record.taskInput) return;
    const { width, height } = readSize(request);
    const { minimum, maximum } = record.surface.size;
    const { workArea } = await this.#deps.displays.getDisplayMatching(record.bounds);
    const size = {
      width: Math.min(clamp(Math.round(width), minimum.width, maximum.width), workArea.width),
      height: Math.min(clamp(Math.round(height), minimum.height, maximum.height), workArea.height),
    };
    if (size.width === record.bounds.width && size.height === record.bounds.height) return;
    record.moveBounds = undefined;
    const resized = resizeFromCorner(record.bounds, size);
    await placeWindow(record, clampBounds(resized, workArea, record.anchor));
  }

  /** Remembers the place when the user lets go. */
  async move(record: SurfaceRecord, request: unknown): Promise<void> {
    const { deltaX, deltaY, isFinished } = readMove(request);
    record.moveBounds ??= record.bounds;
    const { x, y, width, height } = record.moveBounds;
    const wanted = { x: Math.round(x + deltaX), y: Math.round(y + deltaY), width, height };
    const display = await this.#deps.displays.getDisplayMatching(wanted);
    record.anchor = undefined;
    await placeWindow(record, clampBounds(wanted, display.workArea));
    if (!isFinished) return;
    record.moveBounds = undefined;
    const { x: left, y: top } = record.bounds;
    this.#deps.savePosition(record, { displayId: display.id, x: left, y: top });
  }

  async getFileDragState(
    record: SurfaceRecord,
  ): Promise<FileDragState & { pointer?: { x: number; y: number } }> {
    const unsupported = { supported: false, active: false, sessionId: 0 };
    const state = this.#deps.readFileDrag?.() ?? unsupported;
    if (record.taskInput || !state.active) return { ...state, active: false };
    const cursor = await this.#deps.displays.getCursorScreenPoint?.();
    if (!cursor) return state;
    const { left, top } = record.taskInputLayout?.frame ?? { left: 0, top: 0 };
    const { x, y } = record.bounds;
    return { ...state, pointer: { x: cursor.x - x - left, y: cursor.y - y - top } };
  }
}
