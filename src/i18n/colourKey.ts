/** The colours that people choose from. In one row no two have the same name. */
const COLOURS: Record<string, readonly string[]> = {
  "colours.white": ["#ffffff"],
  "colours.black": ["#000000"],
  "colours.red": ["#f0664b", "#ff3b30"],
  "colours.orange": ["#f0a93b", "#f97316", "#ff9500"],
  "colours.yellow": ["#eab308", "#ffcc00", "#ffd60a"],
  "colours.green": ["#5bf2b9", "#05b875", "#34c759"],
  "colours.turquoise": ["#14b8a6", "#06b6d4", "#00c7be"],
  "colours.blue": ["#3ba3f0", "#3b82f6", "#0a84ff", "#007aff"],
  "colours.indigo": ["#6366f1", "#5856d6"],
  "colours.purple": ["#8b7cf6", "#8b5cf6", "#af52de"],
  "colours.pink": ["#f06fb0", "#ec4899", "#ff2d55"],
  "colours.brown": ["#a2845e"],
};

/** Of the text that names a colour to who doesn't see it. */
export const colourKey = (colour: string): string =>
  Object.entries(COLOURS).find(([, shades]) => shades.includes(colour))?.[0] ?? colour;
