import { lazy, useState, type ComponentType } from 'react';

interface LazyView<Props> {
  (props: Props): React.ReactNode;
  /** Called when it will probably be needed soon. */
  preload: () => Promise<unknown>;
}

/**
 * Like `lazy`, except that what has been preloaded is drawn at once: React shows nothing for a third of a
 * second after it has waited for a component, however short that was.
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
    // Chosen once: another component would begin anew.
    const [Chosen] = useState<ComponentType<Props>>(() => loaded ?? Waiting);
    return <Chosen {...props} />;
  }
  return Object.assign(View, { preload });
}
