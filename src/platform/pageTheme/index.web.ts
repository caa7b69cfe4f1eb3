import type { ApplyPageTheme, RememberPalette } from "./types";

/** The page comes with this element, which colours it until the app has started. */
const STYLE_ID = "page-theme";

function styleElement(): HTMLElement {
  const existing = document.getElementById(STYLE_ID);
  if (existing) return existing;
  const element = document.createElement("style");
  element.id = STYLE_ID;
  document.head.append(element);
  return element;
}

export const applyPageTheme: ApplyPageTheme = ({ dark, background, focus }) => {
  styleElement().textContent = `
    :root { color-scheme: ${dark ? "dark" : "light"}; background: ${background}; }
    body { background: ${background}; }
    textarea { field-sizing: content; text-overflow: ellipsis; }
    textarea[enterkeyhint="send"]::placeholder {
      overflow: hidden; text-overflow: ellipsis; white-space: nowrap;
    }
    :focus-visible:not(input, textarea) {
      outline: 2px solid ${focus} !important;
      outline-offset: -2px;
      box-shadow: inset 0 0 0 4px ${background} !important;
    }
  `;
};

/** For "public/palette.js". A new phone is dark, so that palette leaves no trace. */
export const rememberPalette: RememberPalette = (palette) => {
  if (palette === "dark") localStorage.removeItem("palette");
  else localStorage.setItem("palette", palette);
};
