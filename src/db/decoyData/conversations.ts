/*
 * Holds the fixed lines of the invented chats, as a plain table from language to conversations.
 * `makeBlob` takes the list of the app's language and gives the contact at each position the
 * conversation at the same position; `makeMessages` then turns the strings into messages with IDs,
 * directions and times.
 */
import type { Locale } from "@/types/locale";

/** The same five chats in each language: a line of the contact, one of the user, one of the contact. */
type Conversation = readonly [string, string, string];

/**
 * The order counts, as the position also picks the contact and the hours in `WRITTEN`: the first
 * chat says good night and ends between 21 and 23 o'clock, and the Italian "Arrivato" goes with
 * marco.rossi. A new locale doesn't compile without a list here. The lines are copied into the
 * blob when it is made, so a later edit doesn't reach a profile that is already stored.
 */
export const DECOY_CONVERSATIONS: Record<Locale, readonly Conversation[]> = {
  en: [
    [
      "Made it home, the train was on time for once",
      "Good! Get some rest, talk tomorrow",
      "Will do, good night",
    ],
    [
      "Did you see the match yesterday?",
      "Only the second half, what a finish",
      "That last goal, I still can't believe it",
    ],
    [
      "Weren't you going to send me the lasagne recipe?",
      "Yes, sorry! I'll write it down tonight",
      "No rush, it's for Sunday",
    ],
    ["Coffee tomorrow at five?", "Sure, the usual place?", "The usual place, see you there"],
    [
      "The birthday photo came out so well",
      "Everyone was actually looking at the camera!",
      "I'm going to print it for grandma",
    ],
  ],
  es: [
    [
      "Ya llegué a casa, por una vez el tren fue puntual",
      "¡Qué bien! Descansa, mañana hablamos",
      "Eso haré, buenas noches",
    ],
    [
      "¿Viste el partido de ayer?",
      "Solo la segunda parte, menudo final",
      "Ese último gol, todavía no me lo creo",
    ],
    [
      "¿No me ibas a mandar la receta de la lasaña?",
      "¡Sí, perdona! Esta noche te la escribo",
      "Sin prisa, es para el domingo",
    ],
    ["¿Un café mañana a las cinco?", "Claro, ¿donde siempre?", "Donde siempre, allí nos vemos"],
    [
      "La foto del cumpleaños salió preciosa",
      "¡Por una vez todos miraban a la cámara!",
      "La voy a imprimir para la abuela",
    ],
  ],
  it: [
    [
      "Arrivato a casa, per una volta il treno era puntuale",
      "Bene! Riposati, ci sentiamo domani",
      "Va bene, buonanotte",
    ],
    [
      "Hai visto la partita ieri?",
      "Solo il secondo tempo, che finale",
      "Quell'ultimo gol, ancora non ci credo",
    ],
    [
      "Non dovevi mandarmi la ricetta delle lasagne?",
      "Sì, scusa! Te la scrivo stasera",
      "Con calma, è per domenica",
    ],
    ["Caffè domani alle cinque?", "Certo, al solito posto?", "Al solito posto, a domani"],
    [
      "La foto del compleanno è venuta benissimo",
      "Per una volta guardavano tutti in camera!",
      "La stampo per la nonna",
    ],
  ],
};
