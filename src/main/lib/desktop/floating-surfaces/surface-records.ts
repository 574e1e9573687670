import * as z from 'zod';
import type { Bounds, ShellWindow } from '#platform/shell/api.ts';
import { CodedError } from '#shared/errors.ts';

export class FloatingSurfaceError extends CodedError {}

export function invalidRequest(message: string): FloatingSurfaceError {
  return new FloatingSurfaceError('INVALID_REQUEST', { message });
}

/** The caller's worker or page no longer controls the surface. */
export function revoked(): FloatingSurfaceError {
  return new FloatingSurfaceError('FLOATING_SURFACE_REVOKED');
}

export function unavailable(): FloatingSurfaceError {
  return new FloatingSurfaceError('FLOATING_SURFACE_UNAVAILABLE');
}

/** Names one installed application. */
export interface SurfaceScope {
  readonly appId: string;
  readonly installationId: string;
}

/** The process that runs an application's main part. */
export interface WorkerSnapshot {
  readonly workerId: string;
  readonly role: string;
  readonly generation: number;
  readonly processInstanceId: string;
  readonly pid: number;
}

export function sameWorker(a: WorkerSnapshot | undefined, b: WorkerSnapshot | undefined): boolean {
  return (
    a !== undefined &&
    a.workerId === b?.workerId &&
    a.role === b.role &&
    a.generation === b.generation &&
    a.processInstanceId === b.processInstanceId &&
    a.pid === b.pid
  );
}

export interface SurfaceSize {
  readonly width: number;
  readonly height: number;
}

/** A small window that an application declares in its manifest. The sizes are in pixels. */
export interface DeclaredSurface {
  readonly id: string;
  readonly view: { readonly id: string; readonly resourceUri: string };
  readonly size: {
    readonly initial: SurfaceSize;
    readonly minimum: SurfaceSize;
    readonly maximum: SurfaceSize;
  };
}

/** Keeps a point of the window under the same point of the screen, measured from its right and bottom edges. */
export interface SurfaceAnchor {
  readonly screenX: number;
  readonly screenY: number;
  readonly right: number;
  readonly bottom: number;
}

export interface SavedPosition {
  displayId: string;
  x: number;
  y: number;
  anchor?: SurfaceAnchor;
}

const sizeSchema = z.object({ width: z.number(), height: z.number() });
const moveSchema = z.object({
  /** The distance from where the pointer was pressed, in pixels. */
  deltaX: z.number(),
  deltaY: z.number(),
  isFinished: z.boolean(),
});
const attachmentSchema = z.looseObject({});
const taskInputSchema = z.object({
  activityId: z.string().min(1),
  attachments: z.array(attachmentSchema).exactOptional(),
});
const taskSubmissionSchema = z.object({
  prompt: z.string().trim().min(1),
  clientRequestId: z.string().min(1),
  attachments: z.array(attachmentSchema).exactOptional(),
  materialIds: z.array(z.string()).exactOptional(),
});

export type TaskInputRequest = z.infer<typeof taskInputSchema>;
export type TaskSubmission = z.infer<typeof taskSubmissionSchema>;

function createReader<Value>(schema: z.ZodType<Value>, message: string) {
  return (value: unknown): Value => {
    const { data } = schema.safeParse(value);
    if (data === undefined) throw invalidRequest(message);
    return data;
  };
}

export const readSize = createReader(sizeSchema, 'Floating Surface size must be finite');
export const readMove = createReader(moveSchema, 'Floating Surface move is invalid');
export const readTaskInput = createReader(taskInputSchema, 'Task input request is invalid');
export const readTaskSubmission = createReader(
  taskSubmissionSchema,
  'Task submission request is invalid',
);

/** Says where the task input lies in its window. */
export interface TaskInputLayout {
  readonly frame: {
    readonly left: number;
    readonly top: number;
    readonly width: number;
    readonly height: number;
  };
}

/** Moves the surface's window. */
export async function placeWindow(record: SurfaceRecord, bounds: Readonly<Bounds>): Promise<void> {
  record.bounds = bounds;
  await record.window.setBounds(bounds);
}

export type ReleaseReason = 'reload' | 'closed' | 'revoked' | 'disposed';

export type SurfaceWindow = Pick<
  ShellWindow,
  | 'page'
  | 'isClosed'
  | 'setBounds'
  | 'show'
  | 'hide'
  | 'focus'
  | 'close'
  | 'setClickThrough'
  | 'onClosed'
>;

export interface SurfaceActivation {
  readonly scope: SurfaceScope;
  readonly surfaces: readonly DeclaredSurface[];
  readonly surfacesById: ReadonlyMap<string, DeclaredSurface>;
  readonly primaryView?: string;
  /** What the application asked for before its worker was bound. */
  readonly pendingVisibility: Map<string, boolean>;
  readonly records: Map<string, SurfaceRecord>;
  currentWorker?: WorkerSnapshot;
  pendingWorker?: WorkerSnapshot;
}

/** An open surface window. */
export interface SurfaceRecord {
  readonly ownerId: string;
  readonly activation: SurfaceActivation;
  readonly surface: DeclaredSurface;
  readonly window: SurfaceWindow;
  readonly routeId: string;
  readonly worker: WorkerSnapshot;
  /** Only the owner moves the window, so it need not ask where it is. */
  bounds: Readonly<Bounds>;
  anchor?: SurfaceAnchor;
  /** Where the window was when the current move began. */
  moveBounds?: Readonly<Bounds>;
  desiredVisible: boolean;
  /** A window is shown once its page has something to show. */
  isReady: boolean;
  taskInput?: Readonly<TaskInputRequest>;
  taskInputRevision: number;
  taskInputBounds?: Readonly<Bounds>;
  taskInputLayout?: TaskInputLayout;
  taskSubmitting: boolean;
  routeRevoke?: (reason: ReleaseReason) => void | Promise<void>;
}
