/*
 * Holds the table of app icons and the two lookups on it: from the name the system knows an icon
 * by to its id, and from the id to the key of its label. The table is the single source, and the
 * types follow from its literal values.
 */
import amber from "../../../../assets/app-icons/amber-preview.png";
import calculator from "../../../../assets/app-icons/calculator-preview.png";
import crimson from "../../../../assets/app-icons/crimson-preview.png";
import standard from "../../../../assets/app-icons/default-preview.png";
import light from "../../../../assets/app-icons/light-preview.png";
import mint from "../../../../assets/app-icons/mint-preview.png";
import notes from "../../../../assets/app-icons/notes-preview.png";
import ocean from "../../../../assets/app-icons/ocean-preview.png";
import paper from "../../../../assets/app-icons/paper-preview.png";
import tinted from "../../../../assets/app-icons/tinted-preview.png";
import violet from "../../../../assets/app-icons/violet-preview.png";
import weather from "../../../../assets/app-icons/weather-preview.png";

/** `native` is the icon's name in "app.json"; null for the app's own. */
export const ALL_VARIANTS = [
  { id: "default", native: null, group: "brand", preview: standard },
  { id: "light", native: "Light", group: "brand", preview: light },
  { id: "tinted", native: "Tinted", group: "brand", preview: tinted },
  { id: "mint", native: "Mint", group: "brand", preview: mint },
  { id: "amber", native: "Amber", group: "brand", preview: amber },
  { id: "ocean", native: "Ocean", group: "brand", preview: ocean },
  { id: "crimson", native: "Crimson", group: "brand", preview: crimson },
  { id: "violet", native: "Violet", group: "brand", preview: violet },
  { id: "paper", native: "Paper", group: "brand", preview: paper },
  { id: "calculator", native: "Calculator", group: "disguise", preview: calculator },
  { id: "notes", native: "Notes", group: "disguise", preview: notes },
  { id: "weather", native: "Weather", group: "disguise", preview: weather },
] as const;

/**
 * Rests on "as const" above: without it, id would be a plain string, and a mistyped one would go
 * unnoticed by the compiler.
 */
export type IconVariant = (typeof ALL_VARIANTS)[number];

/**
 * null finds the row of the app's own icon, and "Mint" gives "mint". A name that isn't in the
 * table, such as that of an icon since removed, falls back to "default". The comparison heeds
 * case, so "mint" would fall back too.
 */
export const variantFromNativeName = (name: string | null): IconVariant["id"] =>
  ALL_VARIANTS.find(({ native }) => native === name)?.id ?? "default";

/**
 * The one id whose label has another name: "default" gives "appIcon.dark", while "mint" gives
 * "appIcon.mint".
 */
export const variantLabelKey = (id: IconVariant["id"]): string =>
  `appIcon.${id === "default" ? "dark" : id}`;
