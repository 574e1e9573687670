import type { ComponentType } from 'react';
import { useIsDue } from '#renderer/platform/cloud-tasks/use-is-due.ts';

/** Returns a component that loads and renders the given one once the window has drawn everything else. */
export function afterStart<Props extends object>(Component: ComponentType<Props>) {
  return function AfterStart(props: Props) {
    return useIsDue(false) && <Component {...props} />;
  };
}
