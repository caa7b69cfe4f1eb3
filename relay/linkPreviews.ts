/*
 * Answers requests for link previews from a fixed table and serves the one picture that the table
 * points to. A page that isn't a valid address, or whose host isn't listed, gets a 404.
 */
import type { Route } from "./http";
import { Refusal } from "./input";

const PICTURE = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAABgAAAAYCAMAAADXqc3KAAAAElBMVEVT3KlEsoo4kHEpZlEdRDkXNC1piX9UAAAAdklEQVQoz72KWRLDMAhDxXb/KxcEdp1MMv3rs5GFZOBPyKFHkiJSdyKR9h0Ka1nLyAaPdqFTKE/u2jMKzUeVustasfIL+Qm3yJZBe9tROUuFltJSjV9SweUrU6vBXvhROKfPPPDCOOfxLh7YRdyLIB5XPBAvfAD/jASTprDzpAAAAABJRU5ErkJggg==",
  "base64",
);

/** What linked pages are about. It comes from a table by host: this relay fetches nothing. */
export function linkPreviewRoutes(onion: string): Route[] {
  const previews = new Map([
    [
      "example.com",
      {
        title: "Example Domain",
        description: "This domain is for use in documents and examples.",
        image: `http://${onion}/proxy/picture`,
      },
    ],
    ["example.org", { title: "A page without a picture" }],
  ]);
  return [
    {
      name: "GET /proxy/linkpreview",
      handle: ({ query }) => {
        const page = query.get("url") ?? "";
        // Tested first because the constructor throws on a bad address, which would end as
        // "malformed_request" instead of "no_preview".
        const preview = URL.canParse(page) && previews.get(new URL(page).hostname);
        if (!preview) throw new Refusal("no_preview", 404);
        return { status: 200, body: preview };
      },
    },
    { name: "GET /proxy/picture", handle: () => ({ status: 200, body: PICTURE }) },
  ];
}
