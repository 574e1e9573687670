import type { ClaimComponent, ClaimItem } from './component.ts';

/** Treats several components as one. */
export function combineComponents(parts: readonly ClaimComponent[]): ClaimComponent {
  return {
    items: parts.flatMap(({ items }) => [...items]),
    copiedBytes: parts.reduce((sum, { copiedBytes }) => sum + copiedBytes, 0),
    async prepare() {
      for (const part of parts) await part.prepare();
    },
    async verify() {
      const found: ClaimItem[] = [];
      for (const part of parts) found.push(...(await part.verify()));
      return found;
    },
    commit: () => parts.flatMap((part) => [...part.commit()]),
    published() {
      for (const part of parts) part.published?.();
    },
    async dispose() {
      for (const part of parts.toReversed()) await part.dispose?.();
    },
  };
}
