import { useEffect, useEffectEvent, useState } from 'react';

/**
 * Returns a ref for an element after the end of a list. `onReach` runs each time the user scrolls near it. The
 * observation begins again when `dependency` changes.
 */
export function usePagingSentinel(
  enabled: boolean,
  dependency: unknown,
  onReach: () => void,
): (element: Element | null) => void {
  const [sentinel, setSentinel] = useState<Element | null>(null);
  const reach = useEffectEvent(onReach);
  useEffect(() => {
    if (!enabled || !sentinel || !('IntersectionObserver' in window)) return undefined;
    const observer = new IntersectionObserver(
      (entries) => {
        if (entries.some(({ isIntersecting }) => isIntersecting)) reach();
      },
      { root: findScrollContainer(sentinel), rootMargin: '200px' },
    );
    observer.observe(sentinel);
    return () => observer.disconnect();
  }, [enabled, dependency, sentinel]);
  return setSentinel;
}

function findScrollContainer(element: Element): Element | null {
  for (let parent = element.parentElement; parent; parent = parent.parentElement) {
    if (/auto|scroll/.test(getComputedStyle(parent).overflowY)) return parent;
  }
  return null;
}
