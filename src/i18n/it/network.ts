/*
 * Holds the Italian texts about the relay and the Tor connection. `relaySettings` goes from the
 * relay in use, through the guide to running one's own and the scan of its QR code, to the check,
 * the warning before the switch and its outcome. `torConnection` explains the modes, takes bridges
 * one per line and names the states shown in the diagnosis. The type of the English table is what
 * this one is checked against, so a text that is added or renamed there has to be looked at here
 * too.
 */
import type { network as english } from "@/i18n/en/network";
import type { Translation } from "@/i18n/table";

/**
 * Keys and the names in double braces stay untranslated; only the words around them change. The
 * article stands in the text, as in "Dal {{date}}", so the date must come without one. Short
 * labels agree with a noun that isn't in them: "Automatica" with "connessione", "Copiata" with
 * "diagnostica", "Connesso" with "relay". The count needs two wordings: "Sono state ignorate 3
 * righe", but "È stata ignorata 1 riga". `customHelp` lists the four accepted kinds of bridge, and
 * the diagnosis `hint` tells people what the copied data contain, so both have to keep up with
 * what the app really does.
 */
export const network: Translation<typeof english> = {
  relaySettings: {
    title: "Il mio relay",
    currentSection: "RELAY ATTUALE",
    officialRelay: "Relay ufficiale Corvane",
    ownRelay: "Il tuo relay",
    since: "Dal {{date}}",
    previousUntil:
      "Ricevi ancora sul relay precedente ({{relay}}) fino al {{date}}. Ai contatti che per allora non avranno aperto l'app servirà il tuo nuovo link.",
    ownSection: "USA UN TUO RELAY",
    ownDesc:
      "Collega Corvane a un relay gestito da te o da qualcuno di cui ti fidi. Sono ammessi solo servizi onion di Tor (.onion): i tuoi messaggi non espongono mai il tuo IP e non serve un certificato. Prima verifica il relay.",
    howToTitle: "Come si avvia un proprio relay?",
    howTo1:
      "Serve un computer acceso quando vuoi ricevere: un piccolo server a noleggio, un mini-PC o un computer a scheda singola, con un motore di container. Non servono IP pubblico, dominio o porte aperte.",
    howTo2:
      "Scarica il codice open source del relay ed esegui il suo script di avvio, che mostra l'indirizzo .onion del tuo relay.",
    howTo3:
      "Scansiona il QR mostrato dallo script (o incolla l'indirizzo), poi verifica e cambia relay. Fai un backup della chiave onion: se la perdi, l'indirizzo cambia.",
    guideCta: "Leggi la guida completa",
    guideHint: "Apre nel browser la guida per gestire un relay",
    scanCta: "Scansiona il QR del relay",
    scanTitle: "Codice QR del relay",
    scanHint: "Inquadra il codice QR mostrato dallo script di avvio del relay",
    scanNotRelay:
      "Questo codice QR non è l'indirizzo di un relay. Scansiona quello mostrato dallo script di avvio del relay.",
    scanPermDesc:
      "Usiamo la fotocamera solo per leggere l'indirizzo del relay. Non si registra e non si invia nulla.",
    onionPlaceholder: "xxxxxxxx…xxxx.onion",
    verify: "Verifica relay",
    verifying: "Verifica tramite Tor…",
    verifiedTitle: "Relay verificato",
    switchCta: "Passa a {{relay}}",
    backToOfficial: "Torna al relay ufficiale",
    confirmTitle: "Cambiare relay?",
    consequences:
      "I tuoi contatti riceveranno automaticamente il nuovo indirizzo. Per 7 giorni continui a ricevere anche sul relay precedente; chi in quel periodo non apre l'app perde i tuoi messaggi finché non gli rimandi il tuo link. Chiavi e chat restano su questo dispositivo.",
    groupsLeftBehind:
      "In questi gruppi, i membri che non sono tuoi contatti non riceveranno più ciò che scrivi:",
    channelsLeftBehind:
      "Questi canali restano sul relay che lasci. Non potrai più leggerli né pubblicarvi, nemmeno nei tuoi:",
    confirmCta: "Cambia relay",
    migrating: "Registrazione sul nuovo relay e avviso ai tuoi contatti…",
    done: "Fatto. Ora usi il nuovo relay.",
    errors: {
      invalid_onion: "Non è un indirizzo .onion valido (56 caratteri + .onion).",
      tor_unavailable:
        "Tor non è disponibile su questo dispositivo. Un relay proprio richiede il Tor integrato.",
      unreachable: "Impossibile raggiungere quel relay tramite Tor.",
      not_a_relay: "Quell'indirizzo non risponde come un relay Corvane.",
      missing_features: "Quel relay non supporta mailbox o prekey: va aggiornato.",
      same_relay: "Stai già usando quel relay.",
      register_failed: "Il relay ha rifiutato la registrazione. Riprova più tardi.",
      unknown: "Qualcosa è andato storto.",
    },
  },
  torConnection: {
    title: "Connessione Tor",
    intro:
      "I tuoi messaggi passano sempre da Tor e mai sulla normale Internet; le chiamate non usano Tor. Qui scegli come Tor raggiunge la sua rete. Se la tua rete blocca Tor, un bridge lo fa sembrare traffico comune.",
    nowSection: "ADESSO",
    connected: "Connesso alla rete Tor",
    modeSection: "COME CONNETTERSI",
    mode: {
      auto: "Automatica (consigliata)",
      direct: "Tor diretto",
      snowflake: "Snowflake",
      obfs4: "obfs4",
      meek: "meek",
      custom: "I miei bridge",
    },
    modeSub: {
      auto: "Prova Tor diretto e, se la rete lo blocca, passa da sola a Snowflake, obfs4 e meek. Ricorda cosa ha funzionato.",
      direct: "La scelta più veloce quando la rete non blocca Tor.",
      snowflake: "Si connette tramite volontari. Funziona su molte reti censurate.",
      obfs4: "Fa sembrare casuale il traffico. Usa i bridge pubblici di Tor Browser.",
      meek: "Sembra traffico verso una grande CDN. Lento, ma supera le reti più restrittive.",
      custom:
        "Incolla i bridge che ti sei procurato. Sono più difficili da bloccare di quelli pubblici.",
    },
    customSection: "I TUOI BRIDGE",
    customHelp:
      "Un bridge per riga. Li trovi su bridges.torproject.org o da @GetBridgesBot su Telegram. Sono ammessi obfs4, webtunnel, snowflake e meek_lite.",
    apply: "Applica",
    applying: "Applicazione…",
    applied: "Fatto. Tor si sta riconnettendo.",
    someRejected: "Sono state ignorate {{n}} righe che non sono bridge validi.",
    someRejected_one: "È stata ignorata {{n}} riga che non è un bridge valido.",
    noValidBridges: "Non c'è nessuna riga di bridge valida. Controlla cosa hai incollato.",
    invalid: "Impossibile applicare le impostazioni.",
    transport: {
      direct: "Tor diretto",
      snowflake: "Snowflake",
      obfs4: "obfs4",
      meek: "meek",
      custom: "I tuoi bridge",
    },
    diag: {
      section: "DIAGNOSTICA",
      tor: "TOR",
      torReady: "Pronto",
      torStarting: "Avvio… {{progress}}%",
      torFailed: "Non disponibile",
      relay: "RELAY",
      relay_authenticated: "Connesso e autenticato",
      relay_connected: "Connesso, non autenticato",
      relay_down: "Disconnesso",
      lastError: "ULTIMO ERRORE",
      torLog: "LOG DI TOR",
      none: "Nessuno",
      hint: "Se qualcosa non funziona, copia questi dati e mandaceli. Contengono solo stati, l'ultimo errore e il log di avvio di Tor (nessun indirizzo IP): né il tuo ID né dati personali.",
      copy: "Copia diagnostica",
      copied: "Copiata",
    },
  },
};
