import { contributionRegistry, type SlotName } from './contributions.ts';
import { ErrorBoundary } from './error-boundary.tsx';

/** Draws what features have put into a place. */
export function Slot({ name }: { name: SlotName }) {
  return contributionRegistry.slot(name).map(({ id, component: Component }) => (
    <ErrorBoundary key={id}>
      <Component />
    </ErrorBoundary>
  ));
}
