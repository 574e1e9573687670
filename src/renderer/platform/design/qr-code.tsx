import { create } from 'qrcode';
import { useMemo } from 'react';

/** In modules. Scanners need an empty border of this width. */
const border = 4;

/** Draws a text as a QR code. It is dark on light in every theme, because not every phone reads the opposite. */
export function QrCode({ text, label }: { text: string; label: string }) {
  const { size, path } = useMemo(() => {
    const { modules } = create(text, { errorCorrectionLevel: 'M' });
    const dark = Array.from(modules.data, (isDark, index) =>
      isDark ? `M${index % modules.size} ${Math.floor(index / modules.size)}h1v1h-1z` : '',
    );
    return { size: modules.size, path: dark.join('') };
  }, [text]);
  const side = size + 2 * border;
  return (
    <svg
      role="img"
      aria-label={label}
      viewBox={`${-border} ${-border} ${side} ${side}`}
      shapeRendering="crispEdges"
      className="size-full"
    >
      <rect x={-border} y={-border} width={side} height={side} fill="white" />
      <path d={path} fill="black" />
    </svg>
  );
}
