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
