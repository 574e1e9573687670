import { useEffect, useEffectEvent, useState } from 'react';

/**
 * Accepts files dropped anywhere in the window, also on a frame. Returns true while files are dragged over it.
 * `transfer` gives access to the content of dropped folders.
 */
export function useFileDrop(onDrop: (files: File[], transfer: DataTransfer) => void): boolean {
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
    // The shell reports files that are dragged into a frame, without naming them.
    const enter = (event: DragEvent): void => {
      if (isFile(event) || !event.dataTransfer) setIsHovering(true);
    };
    const leave = (event: DragEvent): void => {
      // "dragleave" also fires between elements; only leaving the window has no related target.
      if (event.relatedTarget === null) setIsHovering(false);
    };
    const take = (event: DragEvent): void => {
      setIsHovering(false);
      const { dataTransfer } = event;
      if (!dataTransfer || !isFile(event)) return;
      event.preventDefault();
      drop([...dataTransfer.files], dataTransfer);
    };
    window.addEventListener('dragenter', enter);
    window.addEventListener('dragover', hover);
    window.addEventListener('dragleave', leave);
    window.addEventListener('drop', take);
    return () => {
      window.removeEventListener('dragenter', enter);
      window.removeEventListener('dragover', hover);
      window.removeEventListener('dragleave', leave);
      window.removeEventListener('drop', take);
    };
  }, []);
  useEffect(() => {
    if (!isHovering) return undefined;
    const { documentElement: root } = document;
    // Frames would take the files.
    root.dataset.dragsFiles = '';
    // No pointer moves during a drag, so this one has ended elsewhere.
    const stop = (): void => setIsHovering(false);
    window.addEventListener('pointermove', stop);
    return () => {
      delete root.dataset.dragsFiles;
      window.removeEventListener('pointermove', stop);
    };
  }, [isHovering]);
  return isHovering;
}
