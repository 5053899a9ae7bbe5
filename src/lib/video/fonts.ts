/** The faces that captions can have, by their key. The named ones are installed beside each composition. */
export const FONT_STACKS: Readonly<Record<string, string>> = {
  system: "system-ui, -apple-system, 'Segoe UI', sans-serif",
  serif: "Georgia, 'Times New Roman', serif",
  mono: "'JetBrains Mono Variable', ui-monospace, monospace",
};
