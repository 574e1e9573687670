import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { DesktopSessionSdk } from './session-sdk.ts';

/** The operations that other devices can ask for. */
export const runtimeHostMethods = [
  'activateSession',
  'archiveProjectSessions',
  'archiveSession',
  'changeOperationControl',
  'createProject',
  'createSession',
  'dispatchAcp',
  'getExecutionContext',
  'getOperationControl',
  'getSession',
  'getSessionOutput',
  'getTurn',
  'inspectArtifact',
  'listSessionEvents',
  'listSessions',
  'listTurns',
  'removeProject',
  'updateProject',
  'updateSession',
  'uploadArtifact',
] as const satisfies readonly (keyof DesktopSessionSdk)[];
export type RuntimeHostMethod = (typeof runtimeHostMethods)[number];

/** The messages of the agent client protocol that other devices can send to a session. */
export const dispatchableAcpMethods = [
  'session/cancel',
  'session/feedback',
  'session/prompt',
  'session/question_response',
  'session/queue_remove',
  'session/queue_resume',
] as const;
export type DispatchableAcpMethod = (typeof dispatchableAcpMethods)[number];

/** A kind of device that works with the sessions of this computer, and what it may do. */
export interface AcpConsumerDescriptor {
  id: string;
  /** How it reaches this computer, for the log. */
  access: string;
  runtimeMethods: readonly RuntimeHostMethod[];
  acpMethods: readonly DispatchableAcpMethod[];
  maxActiveWritersPerSession: number;
  maxActiveSessions: number;
}

const consumers = new Map<string, AcpConsumerDescriptor>();

/** Throws if a consumer asks for something that no other device may do. */
export function validateConsumerDescriptor(descriptor: AcpConsumerDescriptor): void {
  const { id, runtimeMethods, acpMethods, maxActiveWritersPerSession, maxActiveSessions } =
    descriptor;
  if (id.trim() === '') throw new Error('consumer descriptor: id must not be empty');
  const refuse = (problem: string): never => {
    throw new Error(`consumer descriptor ${id}: ${problem}`);
  };
  const runtimeMethod = runtimeMethods.find((method) => !runtimeHostMethods.includes(method));
  if (runtimeMethod !== undefined) refuse(`unknown runtime method ${runtimeMethod}`);
  const acpMethod = acpMethods.find((method) => !dispatchableAcpMethods.includes(method));
  if (acpMethod !== undefined) refuse(`acp method ${acpMethod} is not cloud-dispatchable`);
  if (maxActiveWritersPerSession !== 1) refuse('maxActiveWritersPerSession must be 1');
  if (!Number.isSafeInteger(maxActiveSessions) || maxActiveSessions < 1) {
    refuse('maxActiveSessions must be a positive integer');
  }
}

/** Lets a kind of device use the sessions. */
export function registerAcpConsumer(descriptor: AcpConsumerDescriptor): void {
  validateConsumerDescriptor(descriptor);
  const { id, access, runtimeMethods, acpMethods } = descriptor;
  if (consumers.has(id)) throw new Error(`ACP consumer already registered: ${id}`);
  consumers.set(id, descriptor);
  createCategoryLogger('SessionSdk').info('Registered ACP consumer', {
    consumerId: id,
    access,
    runtimeMethodCount: runtimeMethods.length,
    acpMethodCount: acpMethods.length,
  });
}

export function unregisterAcpConsumer(id: string): void {
  consumers.delete(id);
}

/** Returns the operation if a registered kind of device may ask for it. */
export function findRuntimeMethod(method: string): RuntimeHostMethod | undefined {
  for (const { runtimeMethods } of consumers.values()) {
    const allowed = runtimeMethods.find((candidate) => candidate === method);
    if (allowed) return allowed;
  }
  return undefined;
}

/** Returns whether a registered kind of device may send such messages to a session. */
export function isAcpMethodAllowed(method: unknown): boolean {
  return [...consumers.values()].some(({ acpMethods }) =>
    acpMethods.some((allowed) => allowed === method),
  );
}
