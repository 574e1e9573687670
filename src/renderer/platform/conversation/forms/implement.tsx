import { createComponentImplementation } from '@a2ui/react/v0_9';

/** Draws a component of forms. It takes its share of the row or column in which it stands. */
export const implement: typeof createComponentImplementation = (api, Component) =>
  createComponentImplementation(api, (given) => {
    const { weight } = given.props as { weight?: number };
    if (weight === undefined) return <Component {...given} />;
    return (
      <div className="min-w-0" style={{ flex: weight }}>
        <Component {...given} />
      </div>
    );
  });
