import { type DragEvent, useState } from 'react';

/** Lets an element take dropped files. The message box, which takes those of the whole window, does not see them. */
export function useDropTarget(onDrop: (files: File[]) => void) {
  const [isHovering, setIsHovering] = useState(false);
  const take = (event: DragEvent): boolean => {
    if (!event.dataTransfer.types.includes('Files')) return false;
    event.preventDefault();
    event.stopPropagation();
    return true;
  };
  const handlers = {
    onDragOver: (event: DragEvent): void => setIsHovering(take(event)),
    onDragLeave(event: DragEvent): void {
      // The event also fires between the elements inside.
      const isInside = event.currentTarget.contains(event.relatedTarget as Node | null);
      if (!isInside) setIsHovering(false);
    },
    onDrop(event: DragEvent): void {
      setIsHovering(false);
      if (take(event)) onDrop([...event.dataTransfer.files]);
    },
  };
  return { isHovering, handlers };
}
