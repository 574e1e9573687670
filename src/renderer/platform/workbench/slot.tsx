import { contributionRegistry, type SlotName, type SlotProps } from './contributions.ts';
import { ErrorBoundary } from './error-boundary.tsx';

/** The slots that pass no props to their components. */
type PlainSlotName = {
  [Name in SlotName]: object extends SlotProps[Name] ? Name : never;
}[SlotName];

/** Renders the components that features have contributed to a slot. */
export function Slot({ name }: { name: PlainSlotName }) {
  return contributionRegistry.slot(name).map(({ id, component: Component }) => (
    <ErrorBoundary key={id}>
      <Component />
    </ErrorBoundary>
  ));
}
