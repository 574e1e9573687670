interface CustomRenderer {
  /** Returns whether `render` is for this envelope. */
  match: (envelope: unknown) => unknown;
  render: (envelope: unknown) => unknown;
}

export interface CustomRenderers {
  registerCustomRenderer: (definition: unknown) => void;
  renderCustomContent: (envelope: unknown) => unknown;
}

/**
 * Holds the renderers for results that need more than the usual presentation. This function is serialised into the
 * result view and may reference nothing outside itself.
 */
export function createCustomRenderers(): CustomRenderers {
  const renderers: CustomRenderer[] = [];
  return {
    /** Ignores anything that is no renderer. */
    registerCustomRenderer(definition) {
      const candidate = definition as Partial<CustomRenderer> | null | undefined;
      const isRenderer =
        typeof candidate === 'object' &&
        typeof candidate?.match === 'function' &&
        typeof candidate.render === 'function';
      if (isRenderer) renderers.push(candidate as CustomRenderer);
    },
    /** Returns what the first matching renderer makes of the envelope, or null without one. */
    renderCustomContent(envelope) {
      for (const renderer of renderers) {
        try {
          if (renderer.match(envelope)) return renderer.render(envelope);
        } catch {
          // A broken renderer must not keep the others from rendering.
        }
      }
      return null;
    },
  };
}

/** The part of the view's script to which renderers are added. */
export const QUERY_UI_CUSTOM_RENDERER_SCRIPT = `const { registerCustomRenderer, renderCustomContent } = (${String(createCustomRenderers)})();`;
