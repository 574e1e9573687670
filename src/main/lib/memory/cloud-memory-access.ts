import { CodedError } from '#shared/errors.ts';
import type { MemoryTarget } from '#shared/memory/memory-records.ts';
import type { CloudCoreSnapshot } from './cloud-memory.ts';

/** Thrown while the account's identity is still being confirmed. The operation can be tried again later. */
export class CloudMemoryIdentityPendingError extends CodedError {
  /** Throws if the identity that the operation began with has changed. */
  readonly assertIdentity: () => void;
  /** Resolves once the identity has been confirmed. */
  readonly waitForCalibration: (() => Promise<void>) | undefined;

  constructor(assertIdentity: () => void, waitForCalibration?: () => Promise<void>) {
    super('CLOUD_MEMORY_IDENTITY_PENDING', { message: 'Cloud memory identity is pending' });
    this.assertIdentity = assertIdentity;
    this.waitForCalibration = waitForCalibration;
  }
}

/** An entry of the cloud memory's core files. */
export interface CloudCoreRecord {
  scope: MemoryTarget;
  content: string;
}

export interface CloudReflectionSnapshot {
  datasetId: string;
  coreETag: string;
  records: readonly CloudCoreRecord[];
  usage?: Partial<Record<MemoryTarget, { used_bytes: number }>>;
  limits?: Partial<Record<MemoryTarget, { limit_bytes: number }>>;
}

interface PendingReflection {
  key: string;
  datasetId: string;
}

export interface CloudReflectionResult {
  status: string;
  title: string;
  preview: string;
  durationMs: number;
}

/** What turns and reflections need of an agent's cloud memory. */
export interface CloudMemoryService {
  sync(force: boolean, reason: 'injection', timeoutMs: number): Promise<unknown>;
  /** Returns the local copy's directory. Throws a `CloudMemoryIdentityPendingError` while it is unknown. */
  getDirectory(): string;
  getCore(): CloudCoreSnapshot | undefined;
  pendingReflection(): PendingReflection | undefined;
  /** Finishes the pending reflection. `assertEnabled` throws once reflections are switched off. */
  recoverReflection(
    assertEnabled: () => void,
  ): Promise<{ replica: string; receipt: { core_etag: string } } | undefined>;
  reflectionSnapshot(): Promise<CloudReflectionSnapshot>;
  runReflection(request: {
    reviewId: string;
    target: MemoryTarget;
    signal?: AbortSignal;
  }): Promise<CloudReflectionResult>;
  /** Deletes what the tasks have noted. It may be called again with the same tasks. */
  removeSessions(chatIds: readonly string[]): Promise<void>;
}

export interface InstructionsReviewAccount {
  userId: string;
  /** Empty for a personal account. */
  orgId: string;
}

/** The cloud's safety check of custom instructions. */
export interface InstructionsReviewService {
  getBaseUrl(): string | undefined;
  /** With "save" it returns nothing while the identity is paused. */
  getAccount(mode: 'save' | 'submit'): InstructionsReviewAccount | undefined;
  /** Returns whether the instructions may be used. */
  submit(request: {
    id: string;
    source: string;
    action: 'create' | 'update';
    content: string;
  }): Promise<{ cleared: boolean }>;
}

export interface CloudMemoryAccess {
  /** Returns whether the current account's memory is kept in the cloud. */
  isCloudAccount(): boolean;
  getRolloutPolicy(): { enabled: boolean; cloudReflectionEnabled: boolean };
  getService(agentName: string): CloudMemoryService | undefined;
  /** Resolves once it is known where the agent's memory is. It never waits for the network. */
  whenReady?(agentName: string): Promise<unknown>;
  /** Deletes the copies of the agent's memory that its move to the cloud has left on this device. */
  forgetCopies?(agentName: string): Promise<void>;
  readonly instructionsReview?: InstructionsReviewService;
}

const off: CloudMemoryAccess = {
  isCloudAccount: () => false,
  getRolloutPolicy: () => ({ enabled: false, cloudReflectionEnabled: false }),
  getService: () => undefined,
};

let access = off;

/** Returns the cloud memory, which is off until it is connected. */
export function getCloudMemoryAccess(): CloudMemoryAccess {
  return access;
}

/** Connects the cloud memory until the returned function is called. */
export function connectCloudMemory(next: CloudMemoryAccess): () => void {
  access = next;
  return () => {
    if (access === next) access = off;
  };
}
