import { useEffect, useRef } from 'react';

/** Shows a PDF with the browser's viewer, isolated from this page. */
export function PdfFrame({ name, bytes }: { name: string; bytes: Uint8Array<ArrayBuffer> }) {
  const frame = useRef<HTMLIFrameElement>(null);
  useEffect(() => {
    const address = URL.createObjectURL(new Blob([bytes], { type: 'application/pdf' }));
    frame.current!.src = `${address}#toolbar=0`;
    return () => URL.revokeObjectURL(address);
  }, [bytes]);
  return (
    <iframe
      ref={frame}
      title={name}
      className="h-[65vh] w-full rounded-control border border-line"
    />
  );
}
