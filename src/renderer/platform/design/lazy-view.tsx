import { lazy, useState, type ComponentType } from 'react';

export interface LazyView<Props> {
  (props: Props): React.ReactNode;
  /** Starts loading the component before it is needed. */
  preload: () => Promise<{ default: ComponentType<Props> }>;
}

/**
 * Works like `lazy`, but renders a preloaded component at once. React keeps the fallback for 300 ms after any
 * suspension, however short.
 */
export function lazyView<Props extends object>(
  load: () => Promise<{ default: ComponentType<Props> }>,
): LazyView<Props> {
  let loaded: ComponentType<Props> | undefined;
  const preload = async () => {
    const module = await load();
    loaded = module.default;
    return module;
  };
  const Waiting = lazy(preload);
  function View(props: Props) {
    // Choose once, because switching components would remount the view.
    const [Chosen] = useState<ComponentType<Props>>(() => loaded ?? Waiting);
    return <Chosen {...props} />;
  }
  return Object.assign(View, { preload });
}
