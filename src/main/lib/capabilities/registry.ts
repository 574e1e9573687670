import { CodedError } from '#shared/errors.ts';
import type { CapabilityDescriptor, CapabilityContext } from './capability.ts';

export interface CapabilityMatch {
  descriptor: CapabilityDescriptor;
  pathParams: Record<string, string>;
}

interface Entry {
  descriptor: CapabilityDescriptor;
  segments: string[];
  parameterCount: number;
}

const parameterPattern = /^\{(\w+)\}$/;

/** Finds capabilities by their keys, which are dotted names such as `nuvikwork.settings.keyboard`. */
export class CapabilityRegistry implements CapabilityContext {
  #entries: Entry[] = [];

  register(descriptor: CapabilityDescriptor): void {
    const { pattern } = descriptor;
    if (this.#entries.some((known) => known.descriptor.pattern === pattern)) {
      throw new CodedError('CAPABILITY_DUPLICATE', { message: `"${pattern}" is already taken` });
    }
    const segments = pattern.split('.');
    const parameterCount = segments.filter((segment) => parameterPattern.test(segment)).length;
    this.#entries.push({ descriptor, segments, parameterCount });
    // The most specific pattern wins: the one with fewer parameters, and then the longer one.
    this.#entries = this.#entries.toSorted(
      (left, right) =>
        left.parameterCount - right.parameterCount || right.segments.length - left.segments.length,
    );
  }

  /** Returns the capabilities that agents may use, in the order of their keys. */
  list(): CapabilityDescriptor[] {
    return this.#entries
      .map(({ descriptor }) => descriptor)
      .filter(({ visibility }) => visibility.agentVisible)
      .toSorted((left, right) => left.pattern.localeCompare(right.pattern));
  }

  /** Returns undefined for an unknown key and for a capability that agents may not use. */
  find(key: string): CapabilityMatch | undefined {
    for (const { descriptor, segments } of this.#entries) {
      const pathParams = descriptor.visibility.agentVisible && matchKey(segments, key.split('.'));
      if (pathParams) return { descriptor, pathParams };
    }
    return undefined;
  }
}

function matchKey(segments: string[], parts: string[]): Record<string, string> | undefined {
  if (parts.length < segments.length) return undefined;
  const last = segments.length - 1;
  const isOpenEnded = parameterPattern.test(segments[last]!);
  if (!isOpenEnded && parts.length > segments.length) return undefined;
  const pathParams: Record<string, string> = {};
  for (const [index, segment] of segments.entries()) {
    const name = parameterPattern.exec(segment)?.[1];
    const value = index === last ? parts.slice(index).join('.') : parts[index]!;
    if (name === undefined ? segment !== value : value === '') return undefined;
    if (name !== undefined) pathParams[name] = value;
  }
  return pathParams;
}
