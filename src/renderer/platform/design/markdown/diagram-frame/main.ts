import mermaid from 'mermaid';
import type { DiagramAnswer, DiagramRequest } from './messages.ts';

// Draws diagrams in a process of its own, because a crafted one takes minutes.

const answer = (message: DiagramAnswer): void => window.parent.postMessage(message, '*');

let fontLoaded: Promise<unknown> | undefined;

/** The size of the boxes depends on the font. */
async function loadFont(font: Blob): Promise<void> {
  const face = new FontFace('Inter', await font.arrayBuffer(), { weight: '100 900' });
  document.fonts.add(await face.load());
}

async function draw({ id, code, config, font, fontFamily }: DiagramRequest): Promise<void> {
  try {
    await (fontLoaded ??= loadFont(font));
    document.body.style.fontFamily = fontFamily;
    const { svg, width, height } = await mermaid.render(`diagram-${id}`, code, { config });
    answer({ id, drawing: { svg, width, height } });
  } catch {
    answer({ id });
  }
}

addEventListener('message', ({ data, source }: MessageEvent<DiagramRequest>) => {
  if (source === window.parent) void draw(data);
});
answer({});
