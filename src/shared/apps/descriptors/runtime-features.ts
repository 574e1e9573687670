import type { AppEnvironment, AppExposure } from '../permissions.ts';
import type { SchemaDescriptor } from './schema-descriptors.ts';

/** An operation of the host that application code can call. */
export interface HostCapability {
  readonly apiPath: readonly string[];
  readonly operation: string;
  /** Every application has an intrinsic capability. Others need the permission of their name. */
  readonly grant: 'intrinsic' | 'permission';
  readonly environments: readonly AppEnvironment[];
  readonly exposure: AppExposure;
  readonly input: SchemaDescriptor;
  readonly result: SchemaDescriptor;
}

export function hostCapabilityName({
  apiPath,
  operation,
}: Pick<HostCapability, 'apiPath' | 'operation'>): string {
  return [...apiPath, operation].join('.');
}

/** An addition to an existing capability that applications can ask for. */
export interface RuntimeFeature {
  readonly name: string;
  readonly kind: 'input';
  readonly execution: 'core';
  readonly exposure: AppExposure;
  readonly environments: readonly AppEnvironment[];
  readonly apiPath: readonly string[];
  /** The feature is declared, but no runtime offers it yet. */
  readonly pendingRelease: boolean;
}

export const runtimeFeatures: readonly RuntimeFeature[] = [
  fileHeaderInput('toolbar'),
  fileHeaderInput('toolbar.openTargetsSource'),
];

function fileHeaderInput(member: string): RuntimeFeature {
  const apiPath = ['internal', 'ui', 'fileHeader', 'setState'];
  return {
    name: `api.${apiPath.join('.')}.input.${member}`,
    kind: 'input',
    execution: 'core',
    exposure: 'first-party',
    environments: ['ui'],
    apiPath,
    pendingRelease: true,
  };
}
