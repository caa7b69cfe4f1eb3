// Makes the icons that the app can have in place of its own: node scripts/make-icons.mjs
import { mkdirSync } from "node:fs";
import { chromium } from "playwright";
import { chromiumOptions } from "./setup.mjs";

const FOLDER = "assets/app-icons";
/**
 * Four pixels for each of the 108 units.
 */
const LAYER_PX = 432;
const PREVIEW_PX = 192;

/**
 * The shape is drawn around the point 20, 20. Scaled by 1.39 and moved by 26.2, that point lands
 * on 54, the middle of the 108 units. Whoever changes the scale must change the shift as well: it
 * is 54 minus 20 times the scale.
 */
const mark = (ink) => `
  <g transform="translate(26.2 26.2) scale(1.39)" fill="${ink}">
    <path d="M20 2 35 10V30L20 38 5 30V10Z" stroke="${ink}" stroke-width="2.4"
      stroke-linejoin="round" fill="none"/>
    <rect x="13" y="15" width="14" height="3.2" rx="0.4"/>
    <rect x="13" y="21.8" width="14" height="3.2" rx="0.4" opacity="0.55"/>
  </g>`;

/**
 * Keys are 8 wide and stand 10 apart, so four columns reach from 35 to 73, exactly the width of
 * the calculator's display.
 */
const key = (column, row, ink) =>
  `<rect x="${35 + column * 10}" y="${49 + row * 10}" width="8" height="8" rx="2" fill="${ink}"/>`;
/**
 * Three rows of four keys, the last column in orange.
 */
const calculator = `
  <rect x="35" y="33" width="38" height="12" rx="2.5" fill="#d7e3dc"/>
  ${[0, 1, 2].flatMap((row) => [0, 1, 2, 3].map((column) => key(column, row, column === 3 ? "#ff9f2e" : "#f4f5f7"))).join("")}`;
/**
 * The sheet's lower right corner is cut off, and the darker triangle fills part of it as a fold.
 */
const notes = `
  <path d="M36 32H72V68L64 76H36Z" fill="#fffdf4"/><path d="M72 68H64V76Z" fill="#d9b23a"/>
  ${[41, 49, 57].map((y) => `<rect x="42" y="${y}" width="24" height="2.6" rx="1.3" fill="#c9a227"/>`).join("")}
  <rect x="42" y="65" width="14" height="2.6" rx="1.3" fill="#c9a227"/>`;
const weather = `
  <circle cx="63" cy="45" r="11" fill="#ffd54a"/>
  <path d="M42 70a9 9 0 0 1-1-18 13 13 0 0 1 25-2 10 10 0 0 1 1 20Z" fill="#ffffff"/>`;

/** The background also stands in "app.json", where Android takes it from. */
const ICONS = {
  default: ["#0a0e0d", mark("#5bf2b9")],
  light: ["#f1efe7", mark("#057a4f")],
  tinted: ["#2f3336", mark("#e8eaec")],
  mint: ["#5bf2b9", mark("#0a0e0d")],
  amber: ["#ffb347", mark("#2b1a00")],
  ocean: ["#12629f", mark("#e3f3ff")],
  crimson: ["#a81e3a", mark("#ffe9ec")],
  violet: ["#5f3dc4", mark("#f1ebff")],
  paper: ["#ffffff", mark("#1b1d1c")],
  calculator: ["#3c4148", calculator],
  notes: ["#f5c83c", notes],
  weather: ["#3f97d8", weather],
};

const browser = await chromium.launch(chromiumOptions());
const page = await browser.newPage();

/** A part of the 108 units of Android's icon layers, of which a launcher shows the middle 72. */
async function draw(name, px, viewBox, content) {
  // The screenshot takes in the viewport, so this sets the size of the PNG.
  await page.setViewportSize({ width: px, height: px });
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${px}" height="${px}" viewBox="${viewBox}">${content}</svg>`;
  await page.setContent(`<style>body { margin: 0 } svg { display: block }</style>${svg}`);
  // Keeps the page's white out of the picture: what the SVG leaves empty stays transparent.
  await page.screenshot({ path: `${FOLDER}/${name}.png`, omitBackground: true });
}

mkdirSync(FOLDER, { recursive: true });
// One page draws them all, so each drawing must be finished before the next one replaces its
// content.
for (const [name, [background, picture]] of Object.entries(ICONS)) {
  const ground = `<rect width="108" height="108" fill="${background}"/>`;
  // Shows units 18 to 90 in both directions, the middle 72, with the background painted in.
  await draw(`${name}-preview`, PREVIEW_PX, "18 18 72 72", ground + picture);
  // The layer covers the full 108 units and has no ground, as the background colour comes from
  // elsewhere. For the default icon just the preview is made.
  if (name !== "default") await draw(name, LAYER_PX, "0 0 108 108", picture);
}
await browser.close();
