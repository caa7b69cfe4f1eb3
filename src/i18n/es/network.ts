/*
 * Holds the Spanish texts about the connection, in two groups: one for choosing a relay, one for
 * choosing how Tor reaches its network. The relay texts follow the steps of a switch: the address
 * is scanned or pasted, verified and confirmed, then come the progress text and the closing one,
 * with `errors` for what can go wrong on the way. The Tor texts cover the choice of a mode, the
 * entry of bridges and a diagnosis that can be copied. The English table is imported as a type
 * alone, so it is used for checking and adds nothing at run time.
 */
import type { network as english } from "@/i18n/en/network";
import type { Translation } from "@/i18n/table";

/**
 * Names in double braces are filled in later and must stay as they are spelled, wherever the
 * sentence puts them. The percent sign after `progress` belongs to the text, so 45 gives
 * "Iniciando… 45%". `someRejected` and `someRejected_one` differ in verb and noun: "Se han
 * ignorado 3 líneas", but "Se ha ignorado 1 línea". `mode` and `modeSub` share their six keys, a
 * label and its explanation; `transport` has no `auto`, as that mode ends up on one of the others.
 * The 7 days in `consequences` are plain text, so they have to be changed by hand if the period
 * does.
 */
export const network: Translation<typeof english> = {
  relaySettings: {
    title: "Mi relay",
    currentSection: "RELAY ACTUAL",
    officialRelay: "Relay oficial de Corvane",
    ownRelay: "Tu propio relay",
    since: "Desde el {{date}}",
    previousUntil:
      "Sigues recibiendo en el relay anterior ({{relay}}) hasta el {{date}}. Los contactos que no hayan abierto la app para entonces necesitarán tu nuevo enlace.",
    ownSection: "USAR MI PROPIO RELAY",
    ownDesc:
      "Conecta Corvane a un relay gestionado por ti o por alguien de confianza. Solo se aceptan servicios onion de Tor (.onion): tus mensajes nunca exponen tu IP y no hace falta un certificado. Verifica primero el relay.",
    howToTitle: "¿Cómo monto mi propio relay?",
    howTo1:
      "Necesitas un equipo encendido cuando quieras recibir: un pequeño servidor alquilado, un mini-PC o un equipo de placa única, con un motor de contenedores. No hacen falta IP pública, dominio ni puertos abiertos.",
    howTo2:
      "Descarga el código abierto del relay y ejecuta su script de inicio, que muestra la dirección .onion de tu relay.",
    howTo3:
      "Escanea el QR que muestra el script (o pega la dirección), verifica y cambia de relay. Haz una copia de seguridad de la clave onion: si la pierdes, la dirección cambia.",
    guideCta: "Leer la guía completa",
    guideHint: "Abre en el navegador la guía para montar un relay",
    scanCta: "Escanear el QR del relay",
    scanTitle: "QR del relay",
    scanHint: "Apunta al código QR que muestra el script de inicio del relay",
    scanNotRelay:
      "Este código QR no es la dirección de un relay. Escanea el que muestra el script de inicio del relay.",
    scanPermDesc:
      "Solo usamos la cámara para leer la dirección del relay. No se graba ni se envía nada.",
    onionPlaceholder: "xxxxxxxx…xxxx.onion",
    verify: "Verificar relay",
    verifying: "Verificando por Tor…",
    verifiedTitle: "Relay verificado",
    switchCta: "Cambiar a {{relay}}",
    backToOfficial: "Volver al relay oficial",
    confirmTitle: "¿Cambiar de relay?",
    consequences:
      "Tus contactos recibirán tu nueva dirección automáticamente. Durante 7 días sigues recibiendo en el relay anterior; quien no abra la app en ese tiempo pierde tus mensajes hasta que le reenvíes tu enlace. Tus claves y chats se quedan en este dispositivo.",
    groupsLeftBehind:
      "En estos grupos, los miembros que no son contactos tuyos dejarán de recibir lo que escribas:",
    channelsLeftBehind:
      "Estos canales se quedan en el relay que dejas. No podrás leerlos ni publicar en ellos, ni siquiera en los tuyos:",
    confirmCta: "Cambiar de relay",
    migrating: "Registrando en el nuevo relay y avisando a tus contactos…",
    done: "Listo. Ya usas el nuevo relay.",
    errors: {
      invalid_onion: "No es una dirección .onion válida (56 caracteres + .onion).",
      tor_unavailable:
        "Tor no está disponible en este dispositivo. Un relay propio necesita el Tor integrado.",
      unreachable: "No se pudo conectar con ese relay por Tor.",
      not_a_relay: "Esa dirección no responde como un relay de Corvane.",
      missing_features: "Ese relay no admite buzones o prekeys: hay que actualizarlo.",
      same_relay: "Ya estás en ese relay.",
      register_failed: "El relay rechazó el registro. Inténtalo más tarde.",
      unknown: "Algo ha fallado.",
    },
  },
  torConnection: {
    title: "Conexión Tor",
    intro:
      "Tus mensajes pasan siempre por Tor y nunca por la Internet normal; las llamadas no usan Tor. Aquí eliges cómo llega Tor a su red. Si tu red bloquea Tor, un puente lo hace pasar por tráfico corriente.",
    nowSection: "AHORA",
    connected: "Conectado a la red Tor",
    modeSection: "CÓMO CONECTAR",
    mode: {
      auto: "Automático (recomendado)",
      direct: "Tor directo",
      snowflake: "Snowflake",
      obfs4: "obfs4",
      meek: "meek",
      custom: "Mis propios puentes",
    },
    modeSub: {
      auto: "Prueba Tor directo y, si la red lo bloquea, pasa por su cuenta a Snowflake, obfs4 y meek. Recuerda lo que funcionó.",
      direct: "La opción más rápida cuando la red no bloquea Tor.",
      snowflake: "Se conecta mediante voluntarios. Funciona en muchas redes censuradas.",
      obfs4: "Hace que el tráfico parezca aleatorio. Usa los puentes públicos de Tor Browser.",
      meek: "Parece tráfico hacia una gran CDN. Lento, pero atraviesa redes muy restrictivas.",
      custom:
        "Pega los puentes que hayas conseguido. Son más difíciles de bloquear que los públicos.",
    },
    customSection: "TUS PUENTES",
    customHelp:
      "Un puente por línea. Consíguelos en bridges.torproject.org o con @GetBridgesBot en Telegram. Se aceptan obfs4, webtunnel, snowflake y meek_lite.",
    apply: "Aplicar",
    applying: "Aplicando…",
    applied: "Listo. Tor se está reconectando.",
    someRejected: "Se han ignorado {{n}} líneas que no son puentes válidos.",
    someRejected_one: "Se ha ignorado {{n}} línea que no es un puente válido.",
    noValidBridges: "No hay ninguna línea de puente válida. Revisa lo que has pegado.",
    invalid: "No se pudieron aplicar los ajustes.",
    transport: {
      direct: "Tor directo",
      snowflake: "Snowflake",
      obfs4: "obfs4",
      meek: "meek",
      custom: "Tus puentes",
    },
    diag: {
      section: "DIAGNÓSTICO",
      tor: "TOR",
      torReady: "Listo",
      torStarting: "Iniciando… {{progress}}%",
      torFailed: "No disponible",
      relay: "RELAY",
      relay_authenticated: "Conectado y autenticado",
      relay_connected: "Conectado, sin autenticar",
      relay_down: "Desconectado",
      lastError: "ÚLTIMO ERROR",
      torLog: "REGISTRO DE TOR",
      none: "Ninguno",
      hint: "Si algo no funciona, copia esto y envíanoslo. Solo contiene estados, el último error y el registro de inicio de Tor (sin direcciones IP): ni tu ID ni datos personales.",
      copy: "Copiar diagnóstico",
      copied: "Copiado",
    },
  },
};
