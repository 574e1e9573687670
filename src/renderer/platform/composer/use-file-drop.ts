import { useEffect, useEffectEvent, useState } from 'react';

/** Accepts files dropped anywhere in the window. Returns true while files are dragged over it. */
export function useFileDrop(onDrop: (files: File[]) => void): boolean {
  const [isHovering, setIsHovering] = useState(false);
  const drop = useEffectEvent(onDrop);
  useEffect(() => {
    const isFile = (event: DragEvent): boolean =>
      event.dataTransfer?.types.includes('Files') ?? false;
    const hover = (event: DragEvent): void => {
      if (!isFile(event)) return;
      event.preventDefault();
      setIsHovering(true);
    };
    const leave = (event: DragEvent): void => {
      // "dragleave" also fires between elements; only leaving the window has no related target.
      if (event.relatedTarget === null) setIsHovering(false);
    };
    const take = (event: DragEvent): void => {
      setIsHovering(false);
      if (!isFile(event)) return;
      event.preventDefault();
      drop([...(event.dataTransfer?.files ?? [])]);
    };
    window.addEventListener('dragover', hover);
    window.addEventListener('dragleave', leave);
    window.addEventListener('drop', take);
    return () => {
      window.removeEventListener('dragover', hover);
      window.removeEventListener('dragleave', leave);
      window.removeEventListener('drop', take);
    };
  }, []);
  return isHovering;
}
