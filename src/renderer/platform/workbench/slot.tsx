import { type ComponentType, Suspense } from 'react';
import { contributionRegistry, type SlotName, type SlotProps } from './contributions.ts';
import { ErrorBoundary } from './error-boundary.tsx';

/** Renders the components that features have contributed to a slot, with the slot's props. */
export function Slot<Name extends SlotName>({ name, ...props }: { name: Name } & SlotProps[Name]) {
  return contributionRegistry.slot(name).map(({ id, component }) => {
    const Component = component as ComponentType<object>;
    return (
      <ErrorBoundary key={id} name={id}>
        <Suspense>
          <Component {...props} />
        </Suspense>
      </ErrorBoundary>
    );
  });
}
