/*
 * Shows one chat with a field for the peer's ID above it and a field for the message below. The
 * typed ID, or else the first contact in the store, decides both which messages are shown and who
 * gets the next one. Sending looks up the contact, adds it if needed and passes its key on to the
 * socket layer. The message list isn't touched by the send code here: it follows the message store
 * by itself.
 */
import { useEffect, useMemo, useState } from "react";
import { FlatList, StyleSheet, Text, TextInput, View } from "react-native";
import { PrimaryButton } from "@/components/PrimaryButton";
import type { Identity } from "@/crypto/identity";
import { normalizeOrvelId } from "@/crypto/orvelId";
import { sendMessage } from "@/socket/send";
import { useContacts } from "@/store/contacts";
import { useMessages } from "@/store/messages";
import { useTheme } from "@/theme";
import type { Message } from "@/types/message";
import { fromB64 } from "@/utils/encoding";

/**
 * Turns an ID into a contact before sending, because the message needs the contact's public key.
 * Any failure, in adding or in sending, reaches the caller as a rejection.
 */
async function sendText(identity: Identity, orvelId: string, text: string): Promise<void> {
  const { contacts, addByOrvelId } = useContacts.getState();
  const known = contacts.find((contact) => contact.orvelId === orvelId);
  // An ID that isn't among the contacts is added first, so writing to a stranger leaves a new
  // contact behind.
  const contact = known ?? (await addByOrvelId(orvelId));
  await sendMessage({
    identity,
    recipientOrvelId: contact.orvelId,
    recipientPublicKey: fromB64(contact.publicKeyB64),
    plaintext: text,
  });
}

export function Conversation({ identity }: { identity: Identity }) {
  const { t } = useTheme();
  const [peer, setPeer] = useState("");
  const [text, setText] = useState("");
  const [problem, setProblem] = useState<string | null>(null);
  // Undefined while there are no contacts. The optional chaining matters on first use, when the
  // list is empty.
  const newest = useContacts((s) => s.contacts[0]?.orvelId);

  // A field that normalizes to nothing falls back to the first contact. With no contacts either,
  // the result is "", which disables the Send button and keeps the chat from being loaded.
  const to = normalizeOrvelId(peer) || newest || "";
  const send = async () => {
    setProblem(null);
    // Clearing the field doesn't empty the message: `text` below is still the value from the
    // render that made this function.
    setText("");
    try {
      await sendText(identity, to, text);
    } catch (error) {
      setProblem(error instanceof Error ? error.message : String(error));
    }
  };

  const field = [
    styles.field,
    { color: t.text, backgroundColor: t.surface2, borderColor: t.border, fontFamily: t.font },
  ];
  return (
    <View style={styles.conversation}>
      <TextInput
        aria-label="Orvel ID of your contact"
        placeholder={newest ?? "Orvel ID of your contact"}
        placeholderTextColor={t.textDim}
        autoCapitalize="characters"
        value={peer}
        onChangeText={setPeer}
        style={field}
      />
      <Messages chatId={to} />
      {problem ? <Text style={{ color: t.danger, fontFamily: t.font }}>{problem}</Text> : null}
      <TextInput
        aria-label="Message"
        placeholder="Message"
        placeholderTextColor={t.textDim}
        value={text}
        onChangeText={setText}
        onSubmitEditing={send}
        submitBehavior="submit"
        style={field}
      />
      <PrimaryButton t={t} label="Send" onPress={send} disabled={!to || !text.trim()} />
    </View>
  );
}

/**
 * One shared array for chats without messages. The store hook compares results by reference, so a
 * new [] from each selector call would look like a change every time and could render without end.
 */
const NO_MESSAGES: Message[] = [];

function Messages({ chatId }: { chatId: string }) {
  const messages = useMessages((s) => s.byChat[chatId] ?? NO_MESSAGES);
  // Copied first because reverse() works in place and the array belongs to the store. An inverted
  // list draws its first item at the bottom, so [a, b, c] becomes [c, b, a] and c stands lowest.
  const newestFirst = useMemo(() => [...messages].reverse(), [messages]);
  // Loads the chat again whenever the ID changes. The result isn't used here, since the messages
  // arrive through the selector above.
  useEffect(() => {
    if (chatId) void useMessages.getState().loadChat(chatId);
  }, [chatId]);
  return (
    <FlatList
      inverted={messages.length > 0}
      data={newestFirst}
      keyExtractor={(message) => message.id}
      renderItem={({ item }) => <Line message={item} />}
      style={styles.messages}
    />
  );
}

function Line({ message }: { message: Message }) {
  const { t } = useTheme();
  // The direction decides the side, the colours and whether a delivery status is shown: messages
  // from the peer carry none.
  const own = message.direction === "out";
  return (
    <View
      testID="message"
      style={[
        styles.line,
        own ? styles.own : styles.other,
        { backgroundColor: own ? t.bubbleOut : t.bubbleIn },
      ]}
    >
      <Text
        style={[styles.body, { color: own ? t.bubbleOutText : t.bubbleInText, fontFamily: t.font }]}
      >
        {message.body}
      </Text>
      {own ? (
        <Text style={[styles.status, { color: t.bubbleOutText, fontFamily: t.font }]}>
          {message.deliveryStatus}
        </Text>
      ) : null}
    </View>
  );
}

const styles = StyleSheet.create({
  conversation: { flex: 1, gap: 12 },
  field: { minHeight: 48, paddingHorizontal: 14, borderWidth: 1, borderRadius: 12, fontSize: 16 },
  messages: { flex: 1 },
  line: { maxWidth: "82%", marginVertical: 4, paddingHorizontal: 12, paddingVertical: 8 },
  own: { alignSelf: "flex-end", borderRadius: 14 },
  other: { alignSelf: "flex-start", borderRadius: 14 },
  body: { fontSize: 16, lineHeight: 22 },
  status: { fontSize: 12, alignSelf: "flex-end" },
});
